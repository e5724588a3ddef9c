/*
 * Draws the progress dots, with a progress element that says the same to screen readers, from the
 * saved step and, once there is one, the talk with the manager.
 */
import type { FirstRunStep } from '../../shared/app/settings'
import { classes } from '../ui/classes'
import type { Talk } from './talk/talk'

type DotsProps = {
  readonly step: FirstRunStep
  readonly talk: Talk | undefined
  /** Whoever has a business already is past the first dot. */
  readonly another: boolean
}

/** How far the person has come. */
export const Dots = ({ step, talk, another }: DotsProps) => {
  const skipped = another ? 1 : 0
  const count = 5 - skipped
  // For another business, 'connect' gives 0 - 1, held at 0, and 'brief' gives 2 - 1 = 1, read out
  // as 2 of 4.
  const here = Math.max(0, positionOf(step, talk) - skipped)
  return (
    <div className="first-dots">
      <progress
        className="spoken"
        aria-label={another ? 'Adding a business' : 'Getting started'}
        max={count}
        value={here + 1}
      />
      {Array.from({ length: count }, (_, at) => (
        <i key={at} className={classes(at <= here && 'first-dot-lit', at === here && 'first-dot-here')} />
      ))}
    </div>
  )
}

const POSITION: Readonly<Record<FirstRunStep, number>> = {
  welcome: 0,
  connect: 0,
  name: 1,
  about: 1,
  brief: 2,
}

/**
 * A talk outranks the step: the step stays 'brief' while the talk moves on to position 3, then 4
 * for a pick.
 */
const positionOf = (step: FirstRunStep, talk: Talk | undefined): number => {
  if (!talk) return POSITION[step]
  return talk.kind === 'pick' ? 4 : 3
}
