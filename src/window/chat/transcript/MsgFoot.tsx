import type { Timestamp } from '../../../shared/basics/timestamp'
import { useView } from '../../app/view'
import { clockTime } from '../../ui/format'
import type { ReplyRef } from '../../../shared/chat/reply'
import { ReplyButton } from '../Reply'

/** The whole date and time, which only the Advanced view shows on hover. */
export const useFullTime = (at: Timestamp): string | undefined =>
  useView() === 'developer' ? new Date(at).toLocaleString() : undefined

/** When something was said. */
const Time = ({ at }: { readonly at: Timestamp }) => (
  <time dateTime={new Date(at).toISOString()} data-tip={useFullTime(at)}>
    {clockTime(at)}
  </time>
)

type MsgFootProps = {
  readonly at: Timestamp
  /** What a reply to the message would quote. */
  readonly to?: ReplyRef
}

/** The quiet line under a message. */
export const MsgFoot = ({ at, to }: MsgFootProps) => (
  <footer className="msg-foot">
    <Time at={at} />
    <ReplyButton to={to} labelled />
  </footer>
)
