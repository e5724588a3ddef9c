import type { CallRecord } from '../../../shared/accounts/costs'
import { spentWords } from '../../../shared/basics/dollars'
import type { Timestamp } from '../../../shared/basics/timestamp'

export type Metering = {
  /** None while they load, and when they can't be read. */
  readonly records: readonly CallRecord[]
  /** When the first call was made that is still kept, where earlier ones had to make room. */
  readonly keptSince?: Timestamp | undefined
  readonly loading: boolean
}

/** With `partial`, some of it has no known price. */
export const usd = (amount: number | undefined, partial?: boolean): string | undefined =>
  amount === undefined ? undefined : spentWords(amount, partial)

/** A figure that comes from metering. One that it lacks never reads as 0. */
export const Metered = ({
  figure,
  loading,
}: {
  readonly figure: string | undefined
  readonly loading: boolean
}) => figure ?? (loading ? '…' : <Missing />)

const Missing = () => (
  <span className="costs-missing" data-tip="No metering for this yet">
    Not metered
  </span>
)
