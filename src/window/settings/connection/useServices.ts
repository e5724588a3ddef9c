import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ServiceEvent, ServiceId, ServiceRow, SignInLink } from '../../../shared/channels/connection'
import { api } from '../../app/state/api'
import { errorText } from '../../ui/format'

/** What the person asked of a service, until it is answered. */
type Doing =
  | { readonly id: ServiceId; readonly what: 'install'; readonly seconds: number }
  | { readonly id: ServiceId; readonly what: 'update' | 'signIn' | 'signOut' }

export type Services = {
  /** Nothing until the first check has answered. */
  readonly rows: readonly ServiceRow[] | undefined
  readonly checking: boolean
  readonly doing: Doing | undefined
  /** The service that the person dealt with last. */
  readonly inHand: ServiceId | undefined
  /** The sign-in that waits for the person. */
  readonly signingIn: { readonly id: ServiceId; readonly link: SignInLink } | undefined
  /** What went wrong last, as a sentence. */
  readonly error: string | undefined
  /** The service whose install or update that was. */
  readonly notInstalled: ServiceRow | undefined
  /** Asks every service anew. */
  readonly check: () => void
  /** The same, for the sake of one. */
  readonly retry: (id: ServiceId) => void
  readonly install: (id: ServiceId) => void
  readonly update: (id: ServiceId) => void
  /** Another sign-in takes the place of the one that waits. */
  readonly signIn: (id: ServiceId, how?: 'code') => void
  readonly signOut: (id: ServiceId) => void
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
  const [inHand, setInHand] = useState<ServiceId>()
  const [signingIn, setSigningIn] = useState<Services['signingIn']>()
  const [failure, setFailure] = useState<{ readonly text: string; readonly of?: Doing }>()
  /** The sign-in that was started last, unless it was cancelled. */
  const wanted = useRef<Doing>(undefined)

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
    setInHand(what.id)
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
  const end = useEffectEvent(() => wanted.current && api.aiSignInCancel())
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
    inHand,
    signingIn,
    error: failure?.text,
    notInstalled: rows?.find(({ id }) => id === failure?.of?.id && !failure.of.what.startsWith('sign')),
    install,
    check: () => check(),
    retry: id => {
      setInHand(id)
      check()
    },
    update: id => run({ id, what: 'update' }, api.aiUpdate(id).then(setRows)),
    signOut: id => run({ id, what: 'signOut' }, api.aiSignOut(id).then(setRows)),
    signIn: (id, how) => {
      const mine: Doing = { id, what: 'signIn' }
      wanted.current = mine
      const started = api.aiSignIn(id, how ?? 'browser').then(
        link => {
          if (wanted.current === mine) setSigningIn({ id, link })
        },
        (problem: unknown) => {
          if (wanted.current !== mine) return
          setSigningIn(undefined) // The one that waited has ended all the same.
          throw problem
        },
      )
      run(mine, started)
    },
    cancelSignIn: () => {
      wanted.current = undefined
      setSigningIn(undefined)
      void api.aiSignInCancel()
    },
  }
}
