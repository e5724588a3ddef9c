import type { ProjectTool } from '../../../shared/channels/agents'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { useAnswer } from '../../app/state/useAnswer'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Status } from '../../ui/signs/Dot'
import { FocusedPage } from '../page/FocusedPage'
import './ToolsView.css'

/** What an owner could have done for them, where nothing is connected yet. */
const TOOLS_EXAMPLES = [
  'Read your email and draft replies for you to send',
  'Put meetings on your calendar',
  'Keep your client list up to date',
]

type ToolsViewProps = {
  readonly projectId: string
  readonly office: OfficeState
  /** Opens IT's chat with a line to begin with. */
  readonly onConnect: () => void
  readonly onPlans?: () => void
}

/** The apps that the team can use for the owner. IT connects them, so the list is asked for again with each of its turns. */
export const ToolsView = ({ projectId, office, onConnect, onPlans }: ToolsViewProps) => {
  const it = office.agents.find(({ id, builtIn }) => id === 'it' && builtIn)
  // Of a short turn the window may only see that it has been.
  const { value, error } = useAnswer(api.projectTools, projectId, `${it?.status} ${it?.lastActiveAt}`)
  const tools = error === undefined ? value : []
  return (
    <FocusedPage label="Tools">
      <header>
        <h1>Tools</h1>
        <p className="muted">Apps your team can use for you, like your email, calendar or client list.</p>
      </header>
      {/* Until they are known, what stands under them would move. */}
      {tools && (
        <>
          <section aria-label="Apps your team can use">
            <h2>Apps your team can use</h2>
            {tools.length ? <Connected tools={tools} /> : <Nothing />}
          </section>
          <section aria-label="Connect something">
            <Button kind="primary" onClick={onConnect}>
              Connect something
            </Button>
            <p className="muted">IT walks you through it in a short chat.</p>
          </section>
          {onPlans && (
            <p className="muted">
              The AI plans your team runs on are under your name, bottom left.{' '}
              <Button kind="link" onClick={onPlans}>
                Your AI plans
              </Button>
            </p>
          )}
        </>
      )}
    </FocusedPage>
  )
}

const Connected = ({ tools }: { readonly tools: readonly ProjectTool[] }) => (
  <ul className="focused-rows card">
    {tools.map(({ id, name }) => (
      <li key={id} className="tool">
        <span className="tool-name clip" data-tip={visibleText(name)}>
          {visibleText(name)}
        </span>
        <span className="muted small">Connected by IT</span>
        <span className="push">
          <Status tone="ready">Connected</Status>
        </span>
      </li>
    ))}
  </ul>
)

const Nothing = () => (
  <>
    <p>
      Nothing connected yet. Connect an app and your team can work in it for you. For example, they could:
    </p>
    <ul className="tool-examples">
      {TOOLS_EXAMPLES.map(example => (
        <li key={example}>{example}</li>
      ))}
    </ul>
    <p className="muted">Your team asks you before it sends anything outside the business.</p>
  </>
)
