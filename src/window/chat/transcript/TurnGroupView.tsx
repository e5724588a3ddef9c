import type { ReactNode } from 'react'
import { memo, startTransition, useEffect, useRef, useState } from 'react'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { dayLabel } from '../../../shared/focused/focusedChat'
import type { Drawing } from './drawing'
import type { Now } from './Turn'
import { Turn } from './Turn'
import type { TurnGroup } from './turnGroups'
import { turnKey } from './turnGroups'
import type { TranscriptTurn } from './turns'
import { startOf } from './turns'

type TurnGroupViewProps = {
  readonly group: TurnGroup
  readonly drawing: Drawing
  /** When the turn before the group began. */
  readonly before: Timestamp | undefined
  /** A time of today, the same all day long. */
  readonly today: Timestamp
  /** Only for the last group. */
  readonly now?: Now
  /** Draws it wherever it is. */
  readonly always: boolean
}

/** Some turns of the transcript. Far from view, an empty box of their height stands for them. */
export const TurnGroupView = memo(({ group, drawing, before, today, now, always }: TurnGroupViewProps) => {
  const { turns } = group
  const day = (turn: TranscriptTurn, previous: Timestamp | undefined): string | undefined => {
    if (drawing.view !== 'simple') return undefined
    const label = dayLabel(startOf(turn), today)
    return previous !== undefined && dayLabel(previous, today) === label ? undefined : label
  }
  return (
    <WhileNear name={`${drawing.agent.id} ${group.key}`} count={turns.length} always={always}>
      {turns.map((turn, at) => {
        const previous = turns[at - 1]
        const label = day(turn, previous ? startOf(previous) : before)
        const name = turnKey(turn, drawing.agent.id)
        return (
          <div key={name} className="turn-place">
            {label && (
              <p className="day-line">
                <span>{label}</span>
              </p>
            )}
            <Turn {...{ turn, name, drawing }} now={at === turns.length - 1 ? now : undefined} />
          </div>
        )
      })}
    </WhileNear>
  )
})

/** How tall groups were when they were last in view, so that a chat keeps its height and its place. */
const heights = new Map<string, number>()

/** A guess for turns that were never drawn, in pixels. */
const TURN_HEIGHT = 240

type WhileNearProps = {
  readonly name: string
  readonly count: number
  readonly always: boolean
  readonly children: ReactNode
}

const WhileNear = ({ name, count, always, children }: WhileNearProps) => {
  const box = useRef<HTMLDivElement>(null)
  const [near, setNear] = useState(always)
  const drawn = near || always

  useEffect(() => {
    const element = box.current
    if (!element || always) return undefined
    const watch = new IntersectionObserver(
      ([seen]) => {
        // Something in it may be in use: a field, or selected words.
        const used =
          element.contains(document.activeElement) || element.contains(getSelection()?.anchorNode ?? null)
        // Mostly it isn't in view yet, so it gives way to what is.
        if (seen) startTransition(() => setNear(seen.isIntersecting || used))
      },
      { scrollMargin: '2000px' },
    )
    watch.observe(element)
    return () => watch.disconnect()
  }, [always])

  useEffect(() => {
    const element = box.current
    if (!element || !drawn) return undefined
    const watch = new ResizeObserver(() => heights.set(name, element.getBoundingClientRect().height))
    watch.observe(element)
    return () => watch.disconnect()
  }, [name, drawn])

  return (
    <div
      ref={box}
      className="turn-group"
      style={drawn ? undefined : { height: heights.get(name) ?? count * TURN_HEIGHT }}
    >
      {drawn && children}
    </div>
  )
}
