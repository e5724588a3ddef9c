import { accountFile } from '../files/dataDir'
import { saveSoon } from '../files/store'
import { app } from './state'

/** Keeps what is known of the person's AI accounts for the next start. The plans are looked at again then. */
export const saveAccount = (): void =>
  saveSoon(accountFile(), () => {
    const { plans: _, ...saved } = app.account
    return saved
  })
