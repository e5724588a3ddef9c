/** The channels of "Connect your AI": checking, installing and updating an AI service, and signing in to it. */
import type { ServiceId, ServiceRow, SignInLink } from '../../shared/channels/connection'
import { openAddress } from '../../shell/open'
import { cancelClaudeSignIn, type SignInEnd, submitClaudeCode } from '../accounts/claudeSignIn'
import { notePlanRows } from '../accounts/plans'
import { aiRows, type Service, serviceOf } from '../accounts/services'
import { announceConnection, showConnection } from '../app/announceConnection'
import { send } from '../app/send'
import { cancelServiceSignIn } from '../office/pending'
import { handle } from './channels'

/** The one install that runs. Whoever asks for another waits for it. */
let installing: Promise<void> | undefined
/** The sign-in that the person waits for. Only its service's links are opened. */
let signingIn: { readonly service: Service } | undefined

export const registerServices = (): void => {
  handle('ai:services', async check => {
    const rows = await readRows(check)
    // The person may have installed or signed in outside the app.
    if (check) await showConnection()
    return rows
  })

  handle('ai:install', async id => {
    installing ??= serviceOf(id)
      .install(seconds => send('ai:event', { id, kind: 'installing', seconds }))
      .finally(() => {
        installing = undefined
      })
    await installing
    return rowsAfterChange()
  })

  handle('ai:update', async id => {
    await serviceOf(id).update()
    return rowsAfterChange()
  })

  handle('ai:signIn', (id, how) => signIn(id, how === 'code' ? 'code' : 'browser'))
  handle('ai:signInCode', submitClaudeCode)

  handle('ai:signInCancel', async () => {
    signingIn = undefined
    await Promise.all([cancelClaudeSignIn(), cancelServiceSignIn()])
  })

  handle('ai:openLink', link => {
    const allowed = signingIn?.service.signInUrl(link)
    if (allowed) openAddress(allowed)
  })
}

const readRows = async (check: boolean): Promise<readonly ServiceRow[]> => {
  const rows = await aiRows(check)
  notePlanRows(rows)
  return rows
}

/** The check comes first, so that the announcement finds its answer and needn't ask again. */
const rowsAfterChange = async (): Promise<readonly ServiceRow[]> => {
  const rows = await readRows(true)
  await announceConnection()
  return rows
}

const signIn = async (id: ServiceId, how: 'code' | 'browser'): Promise<SignInLink> => {
  const mine = { service: serviceOf(id) }
  signingIn = mine
  const tell = (end: SignInEnd): void => {
    // The end of one that was cancelled or replaced would be taken for that of the next.
    if (signingIn !== mine) return
    signingIn = undefined
    send('ai:event', end.ok ? { id, kind: 'signedIn' } : { id, kind: 'failed', message: end.message })
  }
  try {
    return await mine.service.signIn(end => void announceConnection().finally(() => tell(end)), how)
  } catch (error) {
    if (signingIn === mine) signingIn = undefined
    throw error
  }
}
