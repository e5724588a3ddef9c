import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ServiceEvent, ServiceId, ServiceRow, SignInLink } from '../../shared/channels/connection'
import { api } from '../app/api'
import { errorText } from '../ui/format'

/** What the person asked of a service, until it is answered. */
type Doing =
  | { readonly id: ServiceId; readonly what: 'install'; readonly seconds: number }
  | { readonly id: ServiceId; readonly what: 'update' | 'signIn' }

export type Services = {
  /** Nothing until the first check has answered. */
  readonly rows: readonly ServiceRow[] | undefined
  readonly checking: boolean
  readonly doing: Doing | undefined
  /** The sign-in that waits for the person. */
  readonly signingIn: { readonly id: ServiceId; readonly link: SignInLink } | undefined
  /** What went wrong last, as a sentence. */
  readonly error: string | undefined
  /** The service whose install or update that was. */
  readonly notInstalled: ServiceRow | undefined
  /** Asks every service anew. */
  readonly check: () => void
  readonly install: (id: ServiceId) => void
  readonly update: (id: ServiceId) => void
  readonly signIn: (id: ServiceId) => void
  readonly cancelSignIn: () => void
}

/**
 * Where the AI services stand, checked when the screen is shown, and what gets one connected. A sign-in that was
 * started here ends with the screen; an install goes on.
 */
export const useServices = (): Services => {
  const [rows, setRows] = useState<Services['rows']>()
  const [checking, setChecking] = useState(true)
  const [doing, setDoing] = useState<Doing>()
  const [signingIn, setSigningIn] = useState<Services['signingIn']>()
  const [failure, setFailure] = useState<{ readonly text: string; readonly of?: Doing }>()
  const startedSignIn = useRef(false)

  const fail = (problem: unknown, of?: Doing): void => setFailure({ text: errorText(problem), of })
  const readRows = (): Promise<void> =>
    api
      .aiServices(true)
      .then(setRows, fail)
      .finally(() => setChecking(false))
  const check = (problem?: string): void => {
    setFailure(problem ? { text: problem } : undefined)
    setChecking(true)
    void readRows()
  }
  const run = (what: Doing, work: Promise<void>): void => {
    setFailure(undefined)
    setDoing(what)
    void work.catch((problem: unknown) => fail(problem, what)).finally(() => setDoing(undefined))
  }
  const install = (id: ServiceId, seconds = 0): void =>
    run({ id, what: 'install', seconds }, api.aiInstall(id).then(setRows))

  const hear = useEffectEvent((event: ServiceEvent): void => {
    if (event.kind !== 'installing') {
      setSigningIn(undefined)
      return check(event.kind === 'failed' ? event.message : undefined)
    }
    // An install that began before this screen is joined, to learn how it ends.
    if (!doing) install(event.id, event.seconds)
    else if (doing.what === 'install') setDoing({ ...doing, seconds: event.seconds })
  })
  const begin = useEffectEvent(readRows)
  const end = useEffectEvent(() => startedSignIn.current && api.aiSignInCancel())
  useEffect(() => {
    void begin()
    const stop = api.onAiEvent(event => hear(event))
    return () => {
      stop()
      void end()
    }
  }, [])

  return {
    rows,
    checking,
    doing,
    signingIn,
    error: failure?.text,
    notInstalled: rows?.find(({ id }) => id === failure?.of?.id && failure.of.what !== 'signIn'),
    install,
    check: () => check(),
    update: id => run({ id, what: 'update' }, api.aiUpdate(id).then(setRows)),
    signIn: id => {
      startedSignIn.current = true
      run(
        { id, what: 'signIn' },
        api.aiSignIn(id).then(link => setSigningIn({ id, link })),
      )
    },
    cancelSignIn: () => {
      setSigningIn(undefined)
      void api.aiSignInCancel()
    },
  }
}
