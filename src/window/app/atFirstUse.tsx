import type { ComponentType, FunctionComponent } from 'react'
import { lazy, Suspense } from 'react'

/** A screen whose code is fetched when it first shows, so that the window starts without it. */
export const atFirstUse = <Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): FunctionComponent<Props> => {
  const Screen = lazy(async () => ({ default: await load() }))
  return props => (
    <Suspense>
      <Screen {...props} />
    </Suspense>
  )
}
