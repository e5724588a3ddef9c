import { useEffect, useState } from 'react'
import { errorText } from '../../ui/format'

/** It has neither while the engine hasn't answered. */
type Answer<Value> = { readonly value?: Value; readonly error?: string }

/**
 * What the engine answers about a project, asked once for as long as the component shows that project, and again
 * whenever `renewal` changes; the answer before stays until then. Without a project nothing is asked. The request has to
 * keep its identity, as the bridge's own do: another one is another question.
 */
export const useAnswer = <Value>(
  request: (projectId: string) => Promise<Value>,
  projectId: string | undefined,
  renewal?: string,
): Answer<Value> & {
  /** Asks again when there was no answer. */
  readonly retry: () => void
} => {
  const [tries, setTries] = useState(0)
  const [latest, setLatest] = useState<
    Answer<Value> & { readonly projectId: string; readonly request: typeof request }
  >()
  useEffect(() => {
    if (!projectId) return
    let isWanted = true
    request(projectId).then(
      value => isWanted && setLatest({ projectId, request, value }),
      (error: unknown) => isWanted && setLatest({ projectId, request, error: errorText(error) }),
    )
    return () => {
      isWanted = false
    }
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the same question, whose answer may have changed
  }, [request, projectId, renewal, tries])
  const retry = (): void => {
    setLatest(undefined)
    setTries(tries + 1)
  }
  const isKnown = latest && latest.projectId === projectId && latest.request === request
  return { ...(isKnown && latest), retry }
}

/** What the engine answers about the app itself, asked once. */
export const useAppAnswer = <Value>(request: () => Promise<Value>): Answer<Value> => {
  const [answer, setAnswer] = useState<Answer<Value>>({})
  useEffect(() => {
    request().then(
      value => setAnswer({ value }),
      (error: unknown) => setAnswer({ error: errorText(error) }),
    )
  }, [request])
  return answer
}
