/** What the choices of the settings look like, each drawn small. */
import type { Appearance } from '../../../shared/app/themes'
import type { Settings } from '../../../shared/app/settings'
import { classes } from '../../ui/classes'
import type { DotTone } from '../../ui/signs/Dot'
import { Dot } from '../../ui/signs/Dot'
import { Icon } from '../../ui/signs/Icon'
import { Spinner } from '../../ui/signs/Spinner'
import './previews.css'

/** The window in light, in dark, or half of each; in fixed colours, whatever the theme. */
export const ThemePreview = ({ mode }: { readonly mode: Appearance }) => (
  <span className="preview-window">
    {mode !== 'dark' && <PreviewPane />}
    {mode !== 'light' && <PreviewPane className={classes('dark', mode === 'system' && 'half')} />}
  </span>
)

const PreviewPane = ({ className }: { readonly className?: string }) => (
  <span className={classes('preview-pane', className)}>
    <i />
    <b />
  </span>
)

type AgentLine = Settings['view']['agentSubtitle']

/** The two that stand for a project's agents; a compact list has room for one more. */
const AGENTS = [
  {
    initial: 'L',
    name: 'Lead',
    color: '#7c6cf0',
    role: 'Plans and delegates',
    status: 'Waiting for you',
    tone: 'needs',
    last: "Here's the plan for…",
  },
  {
    initial: 'D',
    name: 'Designer',
    color: '#e05d8f',
    role: 'Brand and visuals',
    status: 'Editing Hero.tsx',
    tone: 'ready',
    last: 'Pushed the new hero',
  },
] as const satisfies readonly { readonly tone: DotTone; readonly [words: string]: string }[]

const WRITER = { initial: 'W', name: 'Writer', color: '#3f9f6e' }

/** The sidebar's agents with what stands under their names. */
export const AgentRowsPreview = ({ mode }: { readonly mode: AgentLine }) => (
  <span className={classes('preview-rows', mode === 'none' && 'compact')}>
    {AGENTS.map(agent => (
      <PreviewRow key={agent.name} {...agent}>
        {mode !== 'none' && (
          <small>
            {mode === 'status' && <Dot tone={agent.tone} />}
            {agent[mode]}
          </small>
        )}
      </PreviewRow>
    ))}
    {mode === 'none' && <PreviewRow {...WRITER} />}
  </span>
)

type PreviewRowProps = Readonly<typeof WRITER> & { readonly children?: React.ReactNode }

const PreviewRow = ({ initial, name, color, children }: PreviewRowProps) => (
  <span>
    <i style={{ background: color }}>{initial}</i>
    <b>{name}</b>
    {children}
  </span>
)

/** A chat in which an agent works, with its steps or without. */
export const ToolPreview = ({ mode }: { readonly mode: Settings['chat']['toolDisplay'] }) => (
  <span className="preview-chat">
    <b>Run the tests</b>
    {mode === 'detailed' ? (
      <>
        <small>
          <Icon name="check" size={10} /> Read package.json
        </small>
        <small>
          <Icon name="check" size={10} /> Ran tests · 42 passed
        </small>
      </>
    ) : (
      <small>
        <Spinner /> Working…
      </small>
    )}
    <span>All 42 tests pass.</span>
  </span>
)
