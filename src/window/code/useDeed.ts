/**
 * What git and GitHub do for the person. It goes on when its pane has gone, as with every change of project, and the
 * pane that comes back shows that it still runs. What fails while nobody looks is said in the corner of the window.
 */
import { useEffect } from 'react'
import { shorten } from '../../shared/basics/cutText'
import { raise } from '../app/appEvents'
import { useStable } from '../app/state/stable'
import { windowMap } from '../app/state/windowMap'
import { errorText } from '../ui/format'
import type { Note } from './StatusLine'

/** Under another branch's pull request, "Merged." would be wrong. What failed is said on any branch. */
type BranchNote = Note & { readonly on?: readonly (string | undefined)[] }

type Deed = {
  /** What runs now: one thing at a time. */
  readonly running?: string
  /** How the last one went. */
  readonly note?: BranchNote | undefined
  /** Counts what has ended. */
  readonly ended: number
}

/** Does something, and gives what to say when it is done, if anything. It may name what it does next. */
type Step = (say: (label: string) => void) => Promise<BranchNote | undefined>

type DeedControls = Deed & {
  readonly run: (label: string, step: Step) => Promise<void>
  readonly setNote: (note: BranchNote | undefined) => void
}

const deeds = windowMap<Deed>({ ended: 0 })

/** Of a failed step's words, which may be all that a hook printed. */
const MOST_SAID = 300

export const useDeed = (key: string): DeedControls => {
  const setNote = useStable((note: BranchNote | undefined): void => {
    if (deeds.isShown(key)) deeds.change(key, deed => ({ ...deed, note }))
  })
  const run = useStable(async (label: string, step: Step): Promise<void> => {
    if (deeds.get(key).running !== undefined) return
    const say = (running: string): void => deeds.change(key, ({ ended }) => ({ ended, running }))
    say(label)
    const note = await step(say).catch((error: unknown): BranchNote => ({
      text: errorText(error),
      failed: true,
    }))
    const { running = label, ended } = deeds.get(key)
    const isSeen = deeds.isShown(key)
    deeds.change(key, () => ({ ended: ended + 1, ...(isSeen && { note }) }))
    if (note?.failed && !isSeen)
      raise('app:refused', `${running.replace('…', '')} failed: ${shorten(note.text, MOST_SAID)}`)
  })
  // What was said is for whoever was there.
  useEffect(() => () => deeds.change(key, deed => ({ ...deed, note: undefined })), [key])
  return { ...deeds.useValue(key), run, setNote }
}
