import type { ComponentType, FunctionComponent, ReactNode } from 'react'
import { lazy, Suspense, useState } from 'react'

type AtFirstUse<Props> = FunctionComponent<Props> & { readonly fetch: () => Promise<unknown> }

/** A screen whose code is fetched when it first shows, so that the window starts without it. `meanwhile` holds its place. */
export const atFirstUse = <Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  meanwhile?: ReactNode,
): AtFirstUse<Props> => {
  let fetched: ComponentType<Props> | undefined
  const fetch = async (): Promise<ComponentType<Props>> => (fetched ??= await load())
  const Fetched = lazy(async () => ({ default: await fetch() }))
  const Screen = (props: Props): ReactNode => {
    // Another component in the same place would begin anew.
    const [Shown] = useState(() => fetched ?? Fetched)
    return (
      <Suspense fallback={meanwhile}>
        <Shown {...props} />
      </Suspense>
    )
  }
  return Object.assign(Screen, { fetch })
}

/** Fetches screens that may show next, one after another while the window has nothing else to do: none begins blank. */
export const fetchAhead = ([next, ...rest]: readonly Pick<AtFirstUse<never>, 'fetch'>[]): void => {
  if (!next) return
  // One that can't be had now is fetched when it shows.
  const fetch = (): Promise<unknown> => next.fetch().catch(() => undefined)
  requestIdleCallback(() => void fetch().then(() => fetchAhead(rest)))
}
