/** What keeps its identity from one redraw to the next, for views that redraw only when an input changes. */
import type { FunctionComponent } from 'react'
import { memo, useCallback, useInsertionEffect, useRef, useState } from 'react'
import type { OfficeState } from './officeState'

/** A function of one identity for the component's life, which always calls the latest one given. */
export const useStable = <Args extends readonly unknown[], Result>(
  run: (...args: Args) => Result,
): ((...args: Args) => Result) => {
  const latest = useRef(run)
  useInsertionEffect(() => {
    latest.current = run
  })
  return useCallback((...args: Args) => latest.current(...args), [])
}

/** The value of the last redraw for as long as the test finds the new one to be the same. */
export const useSame = <Value>(value: Value, same: (before: Value, now: Value) => boolean): Value => {
  const [kept, setKept] = useState(value)
  if (same(kept, value)) return kept
  setKept(value)
  return value
}

/** Whether two lists hold the very same items in the same places. */
export const sameItems = (before: readonly unknown[], now: readonly unknown[]): boolean =>
  before.length === now.length && before.every((item, place) => item === now[place])

type OnOffice = { readonly office?: OfficeState }

/** A view that redraws only when an input or a part of the project's office changed, except for those skipped. */
export const memoOnOffice = <Props extends OnOffice>(
  View: FunctionComponent<Props>,
  skip: readonly (keyof OfficeState)[] = [],
) => memo(View, (before, now) => sameInputs(before, now, skip))

/** Whether nothing changed that a view on a project's office would show. */
const sameInputs = <Props extends OnOffice>(
  before: Props,
  now: Props,
  skip: readonly (keyof OfficeState)[],
): boolean =>
  changedKeys(before, now).every(
    key => key === 'office' && sameOffice(before.office, now.office, new Set<string>(skip)),
  )

const sameOffice = (
  before: OfficeState | undefined,
  now: OfficeState | undefined,
  skip: ReadonlySet<string>,
): boolean =>
  before !== undefined && now !== undefined && changedKeys(before, now).every(key => skip.has(key))

const changedKeys = <Held extends object>(before: Held, now: Held): readonly string[] => {
  const old: Partial<Record<string, unknown>> = before
  const next: Partial<Record<string, unknown>> = now
  return [...new Set([...Object.keys(old), ...Object.keys(next)])].filter(key => old[key] !== next[key])
}
