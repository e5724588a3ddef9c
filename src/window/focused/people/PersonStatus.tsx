/*
 * Draws a person's standing as a dot and words. `PersonStatus` asks `statusLook` for the look and
 * `StatusWords` draws it, so code that already holds a look can draw it without the office state.
 */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { OfficeState } from '../../app/state/officeState'
import { classes } from '../../ui/classes'
import { Dot } from '../../ui/signs/Dot'
import type { StatusLook } from './status'
import { statusLook } from './status'
import './PersonStatus.css'

type PersonStatusProps = { readonly agent: AgentInfo; readonly office: OfficeState }

/** How someone stands: a dot, a word, and the job that they have. */
export const PersonStatus = ({ agent, office }: PersonStatusProps) => (
  <StatusWords {...statusLook(agent, office)} />
)

/**
 * `title` shows as the tooltip, and without a `detail` the dotted part is left out.
 */
export const StatusWords = ({ dot, word, detail, title }: StatusLook) => (
  <span className={classes('person-status', dot === 'free' && 'muted')} data-tip={title}>
    <Dot tone={dot} />
    {word}
    {detail && <span className="muted"> · {detail}</span>}
  </span>
)
