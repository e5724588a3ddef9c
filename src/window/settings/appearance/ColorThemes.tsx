/*
 * Lists the built-in and the imported colour themes as radio options, and in the Advanced view
 * reads a VS Code theme file into a new one. A chosen file goes from `ImportButton` to `read`,
 * which parses it and stores the result through `change`. Picking and removing go through `change`
 * too. Only the message of a failed import is kept as local state.
 */
import type { ChangeEvent } from 'react'
import { useRef, useState } from 'react'
import type { Theme } from '../../../shared/app/themes'
import { COLOR_THEMES, findTheme } from '../../../shared/app/themes'
import { useView } from '../../app/view'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import type { SettingsEdits } from '../app/useSettingsEdits'
import { ThemeSwatch } from './ThemeSwatch'
import { fromVsCodeTheme } from './vsCodeTheme'
import './ColorThemes.css'

const KIND_LABEL = { both: 'Light and dark', dark: 'Dark', light: 'Light' } as const

/** The colour themes to pick from, and the way to import one. */
export const ColorThemes = ({ settings, change }: SettingsEdits) => {
  const advanced = useView() === 'developer'
  const [problem, setProblem] = useState<string>()
  const { view, customThemes = [] } = settings
  // The options are marked by identity with this object, so `findTheme` must return an entry of
  // the lists drawn below, not a copy.
  const current = findTheme(view.colorTheme, customThemes)

  const read = async (file: File): Promise<void> => {
    // Takes away the message of an earlier try, so it doesn't stand beside a theme that worked.
    setProblem(undefined)
    try {
      // The file's name serves when the theme gives none: 'Night.JSON' becomes 'Night'.
      const theme = fromVsCodeTheme(await file.text(), file.name.replace(/\.json$/i, ''))
      // The theme and its selection go in one patch, so the selected id isn't stored without the
      // theme it names.
      change({ customThemes: [...customThemes, theme], view: { ...view, colorTheme: theme.id } })
    } catch (error) {
      setProblem(errorText(error))
    }
  }
  // Removing the theme in use also selects the first built-in one, in the same patch. For any
  // other theme the condition is false, and spreading false adds nothing, so the selection stays.
  const remove = ({ id }: Theme): void =>
    change({
      customThemes: customThemes.filter(theme => theme.id !== id),
      ...(id === current.id && { view: { ...view, colorTheme: COLOR_THEMES[0].id } }),
    })

  return (
    <PrefGroup
      title="Color theme"
      hint={
        advanced
          ? "Every color in the app, the editor and the terminal. Import any VS Code color theme's .json to add it here."
          : 'Every color in the app.'
      }
      aside={advanced && <ImportButton onPick={file => void read(file)} />}
    >
      {problem && <Banner tone="danger">{problem}</Banner>}
      <div className="themes" role="radiogroup" aria-label="Color theme">
        {[...COLOR_THEMES, ...customThemes].map(theme => (
          <ThemeOption
            key={theme.id}
            theme={theme}
            checked={theme === current}
            onPick={() => change({ view: { ...view, colorTheme: theme.id } })}
            onRemove={theme.custom ? () => remove(theme) : undefined}
          />
        ))}
      </div>
    </PrefGroup>
  )
}

type ThemeOptionProps = {
  readonly theme: Theme
  readonly checked: boolean
  readonly onPick: () => void
  readonly onRemove: (() => void) | undefined
}

/**
 * A theme of kind 'both' shows two swatches, any other just its own. The remove button stands
 * outside the label, so clicking it doesn't pick the theme as well.
 */
const ThemeOption = ({ theme, checked, onPick, onRemove }: ThemeOptionProps) => (
  <div className="theme-option">
    <label>
      <input type="radio" name="color-theme" className="spoken" checked={checked} onChange={onPick} />
      {theme.kind !== 'dark' && <ThemeSwatch palette={theme.light} />}
      {theme.kind !== 'light' && <ThemeSwatch palette={theme.dark} dark />}
      <span className="theme-name">
        <span className="clip">{theme.label}</span>
        <small>{KIND_LABEL[theme.kind]}</small>
      </span>
    </label>
    {onRemove && (
      <Button
        icon="close"
        size="small"
        label={`Remove ${theme.label}`}
        tip="Remove this theme"
        onClick={onRemove}
      />
    )}
  </div>
)

const ImportButton = ({ onPick }: { readonly onPick: (file: File) => void }) => {
  const input = useRef<HTMLInputElement>(null)
  // The file is taken out first, because resetting the value also empties the input's list of
  // files. A list without a file calls nothing.
  const pick = ({ target }: ChangeEvent<HTMLInputElement>): void => {
    const [file] = target.files ?? []
    target.value = '' // or the same file couldn't be chosen again
    if (file) onPick(file)
  }
  return (
    <>
      <Button onClick={() => input.current?.click()}>Import VS Code theme…</Button>
      <input ref={input} type="file" accept=".json,application/json" hidden onChange={pick} />
    </>
  )
}
