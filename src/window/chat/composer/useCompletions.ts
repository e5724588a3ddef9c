import { useEffect, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { api } from '../../app/state/api'
import { useView } from '../../app/view'
import type { Completion, CompletionToken } from './completions'
import { commandCompletions, mentionCompletions, tokenAt } from './completions'

type Typed = {
  readonly text: string
  readonly caret: number
  readonly projectId: string
  readonly agent: AgentInfo
  /** All agents of the project. */
  readonly agents: readonly AgentInfo[]
}

type CompletionMenu = {
  /** Empty while nothing is being completed. */
  readonly entries: readonly Completion[]
  readonly token: CompletionToken | undefined
  /** The place of the highlighted entry. */
  readonly index: number
  readonly highlight: (index: number) => void
  /** Until the next edit, or until the text box is left and entered again. */
  readonly close: () => void
  readonly reopen: () => void
}

/** The menu of what could complete the command or mention that is being typed. */
export const useCompletions = ({ text, caret, projectId, agent, agents }: Typed): CompletionMenu => {
  const view = useView()
  const [closed, setClosed] = useState(false)
  const [highlighted, setHighlighted] = useState({ token: '', index: 0 })
  const token = closed ? undefined : tokenAt(text, caret)
  const files = useFileSearch(projectId, token?.trigger === '@' ? token.query : undefined)

  const entriesFor = ({ trigger, query }: CompletionToken): readonly Completion[] => {
    if (trigger === '/') return commandCompletions(query, agent, view)
    const others = agents.filter(({ id }) => id !== agent.id)
    return mentionCompletions(query, others, files)
  }
  const entries = token ? entriesFor(token) : []
  const typed = token ? token.trigger + token.query : ''
  return {
    entries,
    token,
    // Another token begins at its first entry. A search may also have come back with fewer files.
    index: highlighted.token === typed ? Math.min(highlighted.index, entries.length - 1) : 0,
    highlight: index => setHighlighted({ token: typed, index }),
    close: () => setClosed(true),
    reopen: () => setClosed(false),
  }
}

const MOST_FILES = 20

/** The project files that fit a query; the last ones found while a search runs or there is no query. */
const useFileSearch = (projectId: string, query: string | undefined): readonly string[] => {
  const [found, setFound] = useState<readonly string[]>([])
  useEffect(() => {
    if (query === undefined) return undefined
    let wanted = true
    api.searchFiles(projectId, query).then(
      paths => wanted && setFound(paths.slice(0, MOST_FILES)),
      () => undefined, // The agents can be mentioned all the same.
    )
    return () => {
      wanted = false
    }
  }, [projectId, query])
  return found
}
