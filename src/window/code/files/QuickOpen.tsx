/*
 * Searches the project's files anew for each query and shows what it finds in a `FindDialog`. Each
 * answer is kept with the query it belongs to, which tells the dialog whether Enter has to wait.
 */
import { useEffect, useState } from 'react'
import { api } from '../../app/state/api'
import { Path } from '../../ui/Path'
import { FindDialog } from './FindDialog'

type QuickOpenProps = {
  readonly projectId: string
  readonly onClose: () => void
  readonly onPick: (path: string) => void
}

const MOST_SHOWN = 50

/** Opens any file of the project by a part of its name. */
export const QuickOpen = ({ projectId, onClose, onPick }: QuickOpenProps) => {
  const [query, setQuery] = useState('')
  // Both parts are set in one step, so the list never counts as current before its paths are in.
  // After a failure only `of` moves on, or Enter would wait for good.
  const [{ paths: found, of }, setFound] = useState<{
    readonly paths: readonly string[]
    readonly of: string
  }>({
    paths: [],
    of: '',
  })
  useEffect(() => {
    let isWanted = true
    api.searchFiles(projectId, query).then(
      paths => {
        if (isWanted) setFound({ paths: paths.slice(0, MOST_SHOWN), of: query })
      },
      // What was found before stays.
      () => isWanted && setFound(({ paths }) => ({ paths, of: query })),
    )
    // Answers may come out of order; one for an earlier query must not replace a later one's.
    return () => {
      isWanted = false
    }
  }, [projectId, query])
  return (
    <FindDialog
      label="Open a file"
      placeholder="Open a file…"
      query={query}
      onQuery={setQuery}
      items={found}
      isBehind={of !== query}
      onPick={onPick}
      onClose={onClose}
    >
      {row => (
        <>
          {!found.length && (
            <p className="find-note">{query ? 'No matching files.' : 'Type to search this project.'}</p>
          )}
          {found.map((path, at) => row(at, <Path path={path} />))}
        </>
      )}
    </FindDialog>
  )
}
