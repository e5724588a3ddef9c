import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { visibleText } from '../markdown/visibleText'
import { useTopModal } from '../ui/overlays/modal'
import { type News, needsNews, replyNews } from './news'
import type { Frame } from './useFrame'

/** How long the words stand for a screen reader to take them, in milliseconds. Afterwards they may be true no more. */
const TAKEN_MS = 2000

/** A card that passes from its agent to its reviewer, or lands, may seem to wait for the person for a moment. */
const STANDS_MS = 1000

/**
 * Tells those who hear the window what others see come in: what needs them, and the answer in the open chat. Outside an
 * open dialog nothing is heard, so the words stand in it.
 */
export const SpokenNews = ({ frame: { project, office, agent, place, view } }: { readonly frame: Frame }) => {
  const [said, setSaid] = useState<readonly string[]>(NOTHING)
  const say = (fresh: readonly string[]): void => setSaid(all => [...all, ...fresh])
  const modal = useTopModal()
  useNews(`${project?.id} ${view}`, office && needsNews(office, view), say, STANDS_MS)
  const messages = place === 'chat' && agent ? office?.messages[agent.id] : undefined
  useNews(
    `${project?.id} ${agent?.id}`,
    useMemo(() => messages && replyNews(agent?.name ?? '', messages), [messages, agent?.name]),
    say,
  )
  useEffect(() => {
    if (!said.length) return undefined
    const timer = setTimeout(() => setSaid(NOTHING), TAKEN_MS)
    return () => clearTimeout(timer)
  }, [said])

  const region = (
    <div className="spoken" aria-live="polite">
      {said.map((words, at) => (
        <p key={at}>{visibleText(words)}</p>
      ))}
    </div>
  )
  return modal ? createPortal(region, modal) : region
}

const NOTHING: readonly string[] = []

/** Hands on what is new since the last look at the same place. What stands there on arrival is read there. */
const useNews = (
  place: string | undefined,
  news: News | undefined,
  say: (fresh: readonly string[]) => void,
  /** What has gone again by then is no news. */
  afterMs = 0,
): void => {
  const known = useRef<{ readonly place: string | undefined; readonly news: News | undefined }>(undefined)
  const tell = useEffectEvent(say)
  useEffect(() => {
    const before = known.current
    known.current = { place, news }
    if (!news || !before?.news || before.place !== place) return
    const fresh = [...news].filter(([id]) => !before.news?.has(id))
    const tellStanding = (): void => {
      const now = known.current?.place === place ? known.current?.news : undefined
      const standing = fresh.filter(([id]) => now?.has(id)).map(([, words]) => words)
      if (standing.length) tell(standing)
    }
    if (afterMs) setTimeout(tellStanding, afterMs)
    else tellStanding()
  }, [place, news, afterMs])
}
