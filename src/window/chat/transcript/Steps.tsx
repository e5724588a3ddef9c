/*
 * Lists tool calls as rows and folds away the older ones while the run is under way. StepList
 * picks the slice to show and hands live and raw on to each StepRow, which derives one state from
 * them and the tool. That state chooses the icon, the spoken word, the label and whether the row
 * opens to StepDetails.
 */
import { useState } from 'react'
import { dotted, plural } from '../../../shared/basics/words'
import type { ToolMessage } from '../../../shared/chat/chat'
import { shortTool } from '../../../shared/permissions/tools'
import { useView } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import { Spinner } from '../../ui/signs/Spinner'
import { stepLabel } from './stepLabels'
import './Steps.css'

/** How many steps of a run under way show without being asked for. */
const LIVE_STEPS = 6

type StepsProps = {
  /** The run is under way. */
  readonly live: boolean
  /** Each step opens to its input and output. */
  readonly raw: boolean
}

/** Tool calls that follow each other, one plain line each. */
export const StepList = ({ tools, ...how }: StepsProps & { readonly tools: readonly ToolMessage[] }) => {
  // Goes only from false to true: once the earlier steps are shown, they stay for as long as the
  // list is mounted.
  const [whole, setWhole] = useState(false)
  // Nine live steps give 3 earlier ones, and the slice starts at the fourth. Four steps would give
  // -2, which slice would count from the end, hence the floor of 0. When the run ends this is 0
  // and the whole list shows.
  const earlier = how.live && !whole ? Math.max(0, tools.length - LIVE_STEPS) : 0
  return (
    <ol className="steps" data-unfolds>
      {earlier > 0 && (
        <li>
          <button type="button" className="step-line" onClick={() => setWhole(true)}>
            <Icon name="chevron-right" />
            {plural(earlier, 'earlier step')}
          </button>
        </li>
      )}
      {tools.slice(earlier).map(tool => (
        <StepRow key={tool.id} tool={tool} {...how} />
      ))}
    </ol>
  )
}

/** One tool call. It opens to what it did when it failed, or when the person wants to see raw steps. */
const StepRow = ({ tool, live, raw }: StepsProps & { readonly tool: ToolMessage }) => {
  const view = useView()
  const [open, setOpen] = useState(false)
  // After the run has ended, a step that never got done stops spinning and shows as failed or ok
  // by isError alone.
  const running = live && !tool.done
  const state = running ? 'running' : tool.isError ? 'error' : 'ok'
  const { active, done, result } = stepLabel(tool, undefined, view)
  const line = (
    <>
      {running ? <Spinner /> : <Icon name={state === 'error' ? 'close' : 'check'} />}
      <span className="spoken">{SPOKEN[state]}</span>
      <span className="clip">{visibleText(running ? active : dotted(done, result))}</span>
      {raw && <code className="step-tool">{shortTool(tool.name)}</code>}
    </>
  )
  // A live step without raw can't be opened, but becomes a button if it fails. The open flag is
  // checked together with this below, so details vanish when raw is turned off on a step that
  // didn't fail.
  const opens = raw || state === 'error'
  return (
    <li className={`step-${state}`} data-unfolds>
      {opens ? (
        <button
          type="button"
          className="step-line"
          aria-expanded={open}
          data-tip={open ? 'Hide details' : raw ? 'Show the raw step' : 'Show the error'}
          onClick={() => setOpen(!open)}
        >
          {line}
        </button>
      ) : (
        <span className="step-line">{line}</span>
      )}
      {opens && open && <StepDetails tool={tool} raw={raw} running={running} />}
    </li>
  )
}

/**
 * Keyed by the states that StepRow derives; each needs an entry.
 */
const SPOKEN = { running: 'Running', error: 'Failed', ok: 'Done' } as const

type StepDetailsProps = { readonly tool: ToolMessage; readonly raw: boolean; readonly running: boolean }

const StepDetails = ({ tool, raw, running }: StepDetailsProps) => {
  const { input, summary, output, done, isError } = tool
  // Used when the trimmed output is empty, not just when it is absent. A step that finished had no
  // output; for one that didn't, none was recorded. The input is shown in raw mode only if it says
  // more than the summary, otherwise the summary takes its place.
  const nothing = done ? '(no output)' : 'No output recorded.'
  return (
    <div className="step-details">
      {raw &&
        (input.trim() && input.trim() !== summary.trim() ? (
          <pre className="step-input">{visibleText(input)}</pre>
        ) : (
          <p>{visibleText(summary)}</p>
        ))}
      <pre className={classes('step-output', isError && 'step-failure')}>
        {running ? 'Running…' : visibleText(output?.trim() ?? '') || nothing}
      </pre>
    </div>
  )
}
