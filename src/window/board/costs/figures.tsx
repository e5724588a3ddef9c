import type { CallRecord } from '../../../shared/accounts/costs'
import { dollars } from '../../../shared/basics/dollars'

export type Metering = {
  /** None while they load, and when they can't be read. */
  readonly records: readonly CallRecord[]
  readonly loading: boolean
}

export const usd = (amount: number | undefined): string | undefined =>
  amount === undefined ? undefined : dollars(amount)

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
