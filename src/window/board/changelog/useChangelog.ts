import { useMemo } from 'react'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { useAnswer } from '../../app/state/useAnswer'

type Entries = readonly ChangelogEntry[]

const NONE: Entries = []

/** A project's whole changelog, oldest first. The window holds only its end, which stands in until the rest is here. */
export const useChangelog = ({
  projectId,
  changelog: held = NONE,
  changelogCount = 0,
}: OfficeState): Entries => {
  const loaded = useAnswer(api.changelog, changelogCount > held.length ? projectId : undefined).value?.entries
  return useMemo(() => {
    if (!loaded) return held
    const known = new Set(loaded.map(({ id }) => id))
    return [...loaded, ...held.filter(({ id }) => !known.has(id))]
  }, [loaded, held])
}
