import { useEffect, useState } from 'react'
import type { LimitWindow } from '../../../shared/accounts/accounts'
import {
  afterReset,
  percentLeft,
  resetsAtText,
  shownWindows,
  windowName,
} from '../../../shared/accounts/planLeft'
import { level } from '../../../shared/accounts/planUsage'
import { serviceName } from '../../../shared/accounts/services'
import type { ServiceRow } from '../../../shared/channels/connection'
import { api } from '../../app/state/api'
import { LimitLine } from '../LimitLine'
import { useAccount } from '../useAccount'
import './PlanLimitsList.css'

/** What is left of every limit that the connected plans report. Nothing shows when they report none. */
export const PlanLimitsList = () => {
  const limits = useAccount()?.limits
  const rows = useRows()
  const plans = [
    ...(limits && (limits.service ?? 'claude') === 'claude'
      ? [{ service: 'claude', windows: limits.windows }]
      : []),
    ...rows.flatMap(({ id, state, limits: windows = [] }) =>
      id !== 'claude' && state === 'connected' ? { service: id, windows } : [],
    ),
  ].filter(({ windows }) => windows.length)
  if (!plans.length) return null
  return (
    <div className="plan-limits">
      {plans.map(plan => (
        <section key={plan.service} aria-label={`${serviceName(plan)} plan left`}>
          <h3>{serviceName(plan)}: what's left</h3>
          {shownWindows(plan.windows.map(window => afterReset(window))).map(window => (
            <Left key={window.id} window={window} />
          ))}
        </section>
      ))}
    </div>
  )
}

const Left = ({ window }: { readonly window: LimitWindow }) => {
  const percent = percentLeft(window)
  const resets = resetsAtText(window.resetsAt)
  return (
    <LimitLine
      label={windowName(window)}
      percent={percent}
      level={level(100 - percent)}
      share={`${percent}% left`}
      resets={resets && `Resets ${resets}`}
    />
  )
}

/** By then the checks that the list of services above has started have mostly ended. */
const AGAIN_MS = 4000

/** The services' rows, read again whenever the connection changes. */
const useRows = (): readonly ServiceRow[] => {
  const [rows, setRows] = useState<readonly ServiceRow[]>([])
  useEffect(() => {
    // Without an answer, the last one stays.
    const read = (): void => void api.aiServices(false).then(setRows, () => undefined)
    read()
    const again = setTimeout(read, AGAIN_MS)
    const stop = api.onConnection(read)
    return () => {
      clearTimeout(again)
      stop()
    }
  }, [])
  return rows
}
