import { useEffect } from 'react'
import { calmPlanLeft, type CalmPlanLeft } from '../../shared/accounts/planLeft'
import { api } from '../app/state/api'
import { useAccount } from './useAccount'

/** What is left of the person's AI plans, in plain words. */
export const useCalmPlan = (connected: boolean): CalmPlanLeft => {
  const account = useAccount()
  useEffect(() => {
    // What the engine learns from it arrives with the account. Without it, what is known is shown.
    api.aiServices(false).catch(() => undefined)
  }, [])
  return calmPlanLeft(account?.plans ?? [], account?.limits, connected)
}
