import { useEffect, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { api } from '../../app/state/api'
import { useView } from '../../app/view'
import type { CompletedBox } from './CompletedBox'
import type { Completion, CompletionToken } from './completions'
import { commandCompletions, mentionCompletions, tokenAt } from './completions'

type Typed = {
  readonly text: string
  readonly box: CompletedBox
  readonly projectId: string
  readonly agent: AgentInfo
  /** All agents of the project. */
  readonly agents: readonly AgentInfo[]
}

type Completions = {
  /** Empty while nothing is being completed. */
  readonly entries: readonly Completion[]
  readonly token: CompletionToken | undefined
}

/** What could complete the command or mention that is being typed. */
export const useCompletions = ({ text, box, projectId, agent, agents }: Typed): Completions => {
  const view = useView()
  const token = box.isClosed ? undefined : tokenAt(text, box.caret)
  const files = useFileSearch(projectId, token?.trigger === '@' ? token.query : undefined)

  const entriesFor = ({ trigger, query }: CompletionToken): readonly Completion[] => {
    if (trigger === '/') return commandCompletions(query, agent, view)
    const others = agents.filter(({ id }) => id !== agent.id)
    return mentionCompletions(query, others, files)
  }
  return { token, entries: token ? entriesFor(token) : [] }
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
