import { useEffect, useState } from 'react'
import { dollars } from '../../shared/basics/dollars'
import type { UsageSummary } from '../../shared/channels/dev'
import { api } from '../app/state/api'
import { resetCosts } from '../settings/resetCosts'
import { MenuItem, MenuLabel, MenuLine } from '../ui/overlays/Menu'
import type { ProfileItemsProps } from './ProfileItems'

/** What helps to develop the app, in builds that are made for it. */
export const DeveloperItems = ({ build, unlimited, setUnlimited, onSettings }: ProfileItemsProps) => {
  if (!build?.dev && !build?.selfUpdate) return null
  const toggleUnlimited = async (): Promise<void> => {
    const flags = await api.setDevFlags({ unlimitedUsage: !unlimited })
    setUnlimited(flags.unlimitedUsage)
  }
  return (
    <>
      <MenuLine />
      <MenuLabel>Developer</MenuLabel>
      {build.dev && (
        <>
          <MenuItem
            stay
            checked={unlimited}
            tip="Skip every spend cap and budget stop; costs are still recorded"
            onClick={() => void toggleUnlimited()}
          >
            Unlimited usage
          </MenuItem>
          <CostsItem />
        </>
      )}
      {build.selfUpdate && (
        <MenuItem
          tip="Build this app from its source folder and restart into the new build"
          onClick={() => void api.selfUpdateRun('now')}
        >
          Rebuild & restart
        </MenuItem>
      )}
      {build.dev && <MenuItem onClick={() => onSettings('developer')}>All developer settings…</MenuItem>}
    </>
  )
}

/** What model calls cost since measuring began, and the way to begin anew. */
const CostsItem = () => {
  const [usage, setUsage] = useState<UsageSummary>()
  useEffect(() => {
    // Without an answer the line keeps its "…".
    api.devUsage().then(setUsage, () => undefined)
  }, [])
  const reset = async (): Promise<void> => {
    const summary = await resetCosts()
    if (summary) setUsage(summary)
  }
  const unpriced = usage?.total.unpricedTokens ?? 0
  return (
    <MenuItem
      stay
      aside="Reset"
      tip={unpriced ? `${unpriced.toLocaleString()} tokens with no price in the table` : undefined}
      // There from the start: a line that came later would push the entries above from under the pointer.
      hint={`since ${usage ? new Date(usage.since).toLocaleString([], SINCE) : '…'}`}
      onClick={() => void reset()}
    >
      <span className="num">{usage ? costLine(usage) : '…'}</span>
    </MenuItem>
  )
}

const SINCE = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const

const costLine = ({ total: { usd, credits, unpricedTokens } }: UsageSummary): string =>
  `${unpricedTokens ? 'at least ' : ''}${dollars(usd)} · ${credits.toLocaleString()} credits`
