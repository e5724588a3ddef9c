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
  const [found, setFound] = useState<readonly string[]>([])
  useEffect(() => {
    let isWanted = true
    api.searchFiles(projectId, query).then(
      paths => {
        if (isWanted) setFound(paths.slice(0, MOST_SHOWN))
      },
      () => undefined, // What was found before stays.
    )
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
