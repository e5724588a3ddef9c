/** The channels of "Connect your AI": checking, installing and updating an AI service, and signing in to it. */
import type { ServiceId, ServiceRow, SignInLink } from '../../shared/channels/connection'
import { openAddress } from '../../shell/open'
import { type Service, serviceOf } from '../accounts/services/services'
import { cancelSignIns, submitSignInCode } from '../accounts/services/serviceSignIn'
import type { SignInEnd } from '../accounts/services/signInEnd'
import { announceConnection, goOnSignedIn, showConnection } from '../app/announceConnection'
import { readServices } from '../app/readServices'
import { send } from '../app/send'
import { handle } from './channels'

/** The one install that runs. Whoever asks for another waits for it. */
let installing: Promise<void> | undefined
/** The sign-in that the person waits for. Only its service's links are opened. */
let signingIn: { readonly service: Service } | undefined

export const registerServices = (): void => {
  handle('ai:services', async check => {
    const rows = await readServices(check)
    // The person may have installed or signed in outside the app.
    if (check && (await showConnection()).connected) goOnSignedIn()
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

  handle('ai:signOut', async id => {
    await serviceOf(id).signOut()
    return rowsAfterChange()
  })

  handle('ai:signIn', (id, how) => signIn(id, how === 'code' ? 'code' : 'browser'))
  handle('ai:signInCode', submitSignInCode)

  handle('ai:signInCancel', async () => {
    signingIn = undefined
    await cancelSignIns()
  })

  handle('ai:openLink', link => {
    const allowed = signingIn?.service.signInUrl(link)
    if (allowed) openAddress(allowed)
  })
}

/** The check comes first, so that the announcement finds its answer and needn't ask again. */
const rowsAfterChange = async (): Promise<readonly ServiceRow[]> => {
  const rows = await readServices(true)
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
  const spread = async (end: SignInEnd): Promise<void> => {
    try {
      // Its row was checked just now; the team may have to follow it.
      if (end.ok && id !== 'claude') await readServices(false)
      await announceConnection()
    } catch (error) {
      console.error('After a sign-in', error)
    }
    tell(end)
  }
  try {
    return await mine.service.signIn(end => void spread(end), how)
  } catch (error) {
    if (signingIn === mine) signingIn = undefined
    throw error
  }
}
