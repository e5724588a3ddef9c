import type { ComponentType, FunctionComponent, ReactNode } from 'react'
import { lazy, Suspense } from 'react'

/** A screen whose code is fetched when it first shows, so that the window starts without it. `meanwhile` holds its place. */
export const atFirstUse = <Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  meanwhile?: ReactNode,
): FunctionComponent<Props> => {
  const Screen = lazy(async () => ({ default: await load() }))
  return props => (
    <Suspense fallback={meanwhile}>
      <Screen {...props} />
    </Suspense>
  )
}
