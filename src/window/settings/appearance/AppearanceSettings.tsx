/*
 * Lets the person pick the colour theme, light or dark, and the line under each agent's name. Each
 * choice is drawn from the current settings and goes back through `change`, with no state kept
 * here. `LightOrDark` is exported because the simple view also shows it on its own, under 'me'.
 */
import { findTheme } from '../../../shared/app/themes'
import { ON_MAC, SYSTEM } from '../../../shared/app/systemWords'
import { useView } from '../../app/view'
import { Choice } from '../../ui/fields/Choice'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import type { SettingsEdits } from '../app/useSettingsEdits'
import { ColorThemes } from './ColorThemes'
import { AgentRowsPreview, ThemePreview } from './previews'

/**
 * `as const` keeps the values as literals, which lets each one serve as the `mode` of its preview.
 */
const AGENT_LINES = [
  { value: 'role', label: 'Role', hint: 'What each agent owns' },
  { value: 'status', label: 'Live status', hint: "What it's doing now" },
  { value: 'last', label: 'Latest message', hint: 'Like a messages app' },
  { value: 'none', label: 'Compact', hint: 'Names only' },
] as const

export const AppearanceSettings = (edits: SettingsEdits) => {
  // A patch replaces top-level settings whole, so an edit has to spread the current `view`. With
  // `agentSubtitle` alone, the colour theme and the light or dark choice would be lost from it.
  const { view } = edits.settings
  return (
    <>
      <ColorThemes {...edits} />
      <LightOrDark {...edits} />
      <PrefGroup title="Agent list" hint="The line under each agent's name in the sidebar.">
        <Choice
          name="agentSubtitle"
          label="Agent list"
          min={220}
          value={view.agentSubtitle}
          options={AGENT_LINES.map(line => ({ ...line, preview: <AgentRowsPreview mode={line.value} /> }))}
          onChange={agentSubtitle => edits.change({ view: { ...view, agentSubtitle } })}
        />
      </PrefGroup>
    </>
  )
}

const SYSTEM_LOOK = ON_MAC ? 'Match macOS' : `Match this ${SYSTEM.computer}`

/** Whether the window is light or dark, as far as the colour theme leaves that open. */
export const LightOrDark = ({ settings: { view, customThemes }, change }: SettingsEdits) => {
  const advanced = useView() === 'developer'
  const { kind, label } = findTheme(view.colorTheme, customThemes)
  // Only a theme of kind 'both' leaves the choice open. A dark theme labelled Night gives "Night
  // is a dark theme, so it decides this.", which takes the place of the usual hint. The options
  // can still be picked, and the pick is stored.
  const decided = kind === 'both' ? undefined : `${label} is a ${kind} theme, so it decides this.`
  return (
    <PrefGroup title="Light or dark" hint={decided ?? (advanced ? undefined : 'How the app looks.')}>
      <Choice
        name="theme"
        label="Light or dark"
        value={view.theme}
        options={[
          advanced
            ? { value: 'system', label: 'System', hint: SYSTEM_LOOK, preview: <ThemePreview mode="system" /> }
            : {
                value: 'system',
                label: `Match my ${SYSTEM.computer}`,
                preview: <ThemePreview mode="system" />,
              },
          { value: 'light', label: 'Light', preview: <ThemePreview mode="light" /> },
          { value: 'dark', label: 'Dark', preview: <ThemePreview mode="dark" /> },
        ]}
        onChange={theme => change({ view: { ...view, theme } })}
      />
    </PrefGroup>
  )
}
