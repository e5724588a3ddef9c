/** What differs between the Focused and the Advanced view, for every screen inside the provider. */
import { createContext, useCallback, useContext } from 'react'
import type { ReactNode } from 'react'
import type { Term, View } from '../../shared/app/view'
import { DEFAULT_VIEW, shows, term, viewOf } from '../../shared/app/view'
import { useSettings } from '../settings/useSettings'

const ViewContext = createContext<View>(DEFAULT_VIEW)

/** Gives all that is in it the view that the app settings name, and follows them. */
export const ViewProvider = ({ children }: { readonly children: ReactNode }) => (
  <ViewContext value={viewOf(useSettings())}>{children}</ViewContext>
)

export const useView = (): View => useContext(ViewContext)

/** Whether the current view shows a feature. */
export const useShows = (feature: string): boolean => shows(useView(), feature)

/** Words a term as the current view does. */
export const useTerm = (): ((name: Term) => string) => {
  const view = useView()
  return useCallback(name => term(view, name), [view])
}

type DevOnlyProps = { readonly feature: string; readonly children: ReactNode }

/** Draws its contents only in the view that shows the feature. */
export const DevOnly = ({ feature, children }: DevOnlyProps) => (useShows(feature) ? children : null)
