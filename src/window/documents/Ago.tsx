import type { Timestamp } from '../../shared/basics/timestamp'
import { timeAgo } from '../ui/format'

/** How long ago something was; on hover, when exactly. */
export const Ago = ({ at, now }: { readonly at: Timestamp; readonly now: Timestamp }) => (
  <span className="num" data-tip={new Date(at).toLocaleString()}>
    {timeAgo(at, now)}
  </span>
)
