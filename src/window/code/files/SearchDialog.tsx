/*
 * Searches file contents once the typing pauses, and lists the matches under their files in a
 * `FindDialog`. The query and the two switches together make up a question, and the question
 * answered last is remembered beside its answer. While the two differ, the old matches stay in
 * sight and Enter waits.
 */
import { useEffect, useState } from 'react'
import { grouped } from '../../../shared/basics/lists'
import { MOST_MATCHES, type SearchMatch } from '../../../shared/channels/branches'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Count } from '../../ui/signs/Count'
import { errorText } from '../../ui/format'
import { Path } from '../../ui/Path'
import { FindDialog } from './FindDialog'

type SearchDialogProps = {
  readonly projectId: string
  readonly onClose: () => void
  readonly onOpen: (path: string, line: number) => void
}

/** How long the typing has to pause. */
const PAUSE_MS = 180

/**
 * One list for every render: `FindDialog` knows new items by their identity, and a fresh empty
 * list each time would look like new ones.
 */
const NO_MATCHES: readonly SearchMatch[] = []

/** Searches the text of every file of the project. */
export const SearchDialog = ({ projectId, onClose, onOpen }: SearchDialogProps) => {
  const [query, setQuery] = useState('')
  const [regex, setRegex] = useState(false)
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [answer, setAnswer] = useState<readonly SearchMatch[]>()
  const [error, setError] = useState<string>()
  const isBlank = !query.trim()
  // A string compares by its content, so the same query and switches make the same question, such
  // as `["cat",false,true]`.
  const asked = JSON.stringify([query, regex, caseSensitive])
  const [answered, setAnswered] = useState<string>()
  useEffect(() => {
    if (isBlank) return
    let isWanted = true
    const search = async (): Promise<void> => {
      // A failure becomes its text here, so a string means an error and a list means matches.
      const result = await api.searchInFiles(projectId, query, { regex, caseSensitive }).catch(errorText)
      if (!isWanted) return
      setError(typeof result === 'string' ? result : undefined)
      // The earlier matches stay after a failure, and `answered` keeps the last question that
      // succeeded.
      if (typeof result === 'string') return
      setAnswer(result)
      setAnswered(asked)
    }
    // Each key stroke clears the timer before, so "cat" typed quickly is one search, not three.
    const timer = setTimeout(() => void search(), PAUSE_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [projectId, query, isBlank, regex, caseSensitive, asked])

  const type = (next: string): void => {
    setQuery(next)
    // Clearing the field runs no search, so the old matches and error have to go here. The next
    // query then begins with "Searching…".
    if (next.trim()) return
    setAnswer(undefined)
    setError(undefined)
  }
  const matches = answer ?? NO_MATCHES
  // Groups places, not matches, because `row` and the arrow keys count through the flat list.
  // Matches in a, a and b give a: 0, 1 and b: 2. The keys follow the order on screen as long as a
  // file's matches stand together.
  const groups = grouped(matches.keys(), at => matches[at]?.path ?? '')
  return (
    <FindDialog
      label="Search in files"
      placeholder="Search in files…"
      query={query}
      onQuery={type}
      items={matches}
      isBehind={!isBlank && answered !== asked}
      onPick={({ path, line }) => onOpen(path, line)}
      onClose={onClose}
      tools={
        <>
          <Toggle sign="Aa" label="Match case" on={caseSensitive} onChange={setCaseSensitive} />
          <Toggle sign=".*" label="Regular expression" on={regex} onChange={setRegex} />
        </>
      }
    >
      {row => (
        <>
          {error !== undefined && <p className="find-note find-error">{error}</p>}
          {error === undefined && !answer && (
            <p className="find-note">
              {isBlank ? 'Type to search every file in the project.' : 'Searching…'}
            </p>
          )}
          {error === undefined && answer?.length === 0 && <p className="find-note">No matches.</p>}
          {[...groups].map(([path, places]) => (
            <div key={path}>
              <header className="find-group">
                <Path path={path} />
                <Count>{places.length}</Count>
              </header>
              {places.map(at =>
                row(at, <Line match={matches[at]} query={regex ? '' : query} {...{ caseSensitive }} />),
              )}
            </div>
          ))}
          {matches.length >= MOST_MATCHES && (
            <p className="find-note">Showing the first {MOST_MATCHES} matches.</p>
          )}
        </>
      )}
    </FindDialog>
  )
}

type ToggleProps = {
  readonly sign: string
  readonly label: string
  readonly on: boolean
  readonly onChange: (on: boolean) => void
}

/**
 * A switch changes the question, so turning it searches again without any typing.
 */
const Toggle = ({ sign, label, on, onChange }: ToggleProps) => (
  <Button kind="quiet" label={label} tip={label} aria-pressed={on} onClick={() => onChange(!on)}>
    {sign}
  </Button>
)

type LineProps = {
  readonly match: SearchMatch | undefined
  /** Empty where nothing is to be marked. */
  readonly query: string
  readonly caseSensitive: boolean
}

const Line = ({ match, query, caseSensitive }: LineProps) => {
  // The indentation goes before the query is looked for, so the place counts from the trimmed
  // text.
  const text = match?.text.trim() ?? ''
  // An expression has no fixed text to look for, so the caller passes an empty query and nothing
  // is marked.
  const at = query ? placeIn(text, query, caseSensitive) : -1
  return (
    <>
      <span className="find-line">{match?.line}</span>
      <span className="find-text">
        {at < 0 ? (
          text
        ) : (
          <>
            {text.slice(0, at)}
            <mark>{text.slice(at, at + query.length)}</mark>
            {text.slice(at + query.length)}
          </>
        )}
      </span>
    </>
  )
}

/**
 * Gives the first place only, or -1. "HELLO" in "Say hello" gives 4 when case doesn't matter, and
 * the mark runs from 4 to 9.
 */
const placeIn = (text: string, query: string, caseSensitive: boolean): number =>
  caseSensitive ? text.indexOf(query) : text.toLowerCase().indexOf(query.toLowerCase())
