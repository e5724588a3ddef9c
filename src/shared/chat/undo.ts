/** What undoing agents' work loses of what others have written, which the person is asked to give up first. */
import { unique } from '../basics/lists'
import { andList, plural } from '../basics/words'

export type UndoLoss = {
  /** Absolute. */
  readonly path: string
  /**
   * - some: what others have changed since in the same lines.
   * - all: all that they have changed since.
   * - mixed: what they may have written in it during the work.
   * - made: the file, which the work had made and others have written in.
   * - gone: nothing, but it isn't there any more. It comes back, and what the person has moved stays as it is.
   * - away: the same for one that the work had made, which doesn't come back.
   * - beside: nothing, but others wrote right beside its lines or among them, and that may not fit any more.
   * - out: lines that the work had changed. They don't come back, since others have deleted them and more around them.
   * - cut: nothing, but others have taken away lines of the work. Where they have put them elsewhere, these stay.
   */
  readonly kind: 'some' | 'all' | 'mixed' | 'made' | 'gone' | 'away' | 'beside' | 'out' | 'cut'
  /** Stands for what the file held when this was worked out. */
  readonly mark?: string
  /** How many lines are lost, where that is known. */
  readonly lines?: number
}

/** What the person hears of before an undo. */
export type UndoOutlook = {
  readonly losses: readonly UndoLoss[]
  /** The files that it changes, where they are by now, or the whole checkout that it sets aside. Absolute. */
  readonly places: readonly string[]
}

/** Whether nothing is lost: others have taken lines of the work away, and only what they put elsewhere stays. */
export const isCut = ({ kind }: UndoLoss): boolean => kind === 'cut'

/** Whether the person has heard of a loss. It is another one once somebody has written in the file. */
export const isSameLoss = (heard: UndoLoss, loss: UndoLoss): boolean =>
  heard.path === loss.path && heard.kind === loss.kind && heard.mark === loss.mark

/** Of what commands changed, only those files have copies that they were seen to change. */
export const COMMANDS_STAY = 'It also ran commands; anything else they changed stays.'

/** What is lost in sentences, one for each kind. */
export const lossWords = (losses: readonly UndoLoss[], nameOf: (path: string) => string): readonly string[] =>
  Object.entries(SENTENCES).flatMap(([kind, sentence]) => {
    const names = unique(
      losses.flatMap(({ path, lines, ...loss }) =>
        loss.kind === kind ? `${nameOf(path)}${lines ? ` (${plural(lines, 'line')})` : ''}` : [],
      ),
    )
    return names.length ? sentence(andList(names), names.length > 1) : []
  })

/** What isn't as it was before the work, once it was undone with these losses. Nothing where all of it is. */
export const leftWords = (losses: readonly UndoLoss[]): string =>
  [
    losses.some(({ kind }) => kind === 'out') &&
      "Lines that had been deleted by then, with others around them, haven't come back.",
    losses.some(isCut) && 'What had been moved elsewhere by then may still be there.',
  ]
    .filter(Boolean)
    .join(' ')

const SENTENCES: Readonly<Record<UndoLoss['kind'], (names: string, areMore: boolean) => string>> = {
  some: names => `Later edits to ${names} will be lost where they touch the same lines.`,
  all: names => `All later edits to ${names} will be lost.`,
  mixed: names =>
    `If others wrote in ${names} while the agent was at work, that may be lost: it can't be told from the agent's own edits.`,
  made: names => `${names} will be deleted, with what was written there since.`,
  gone: (names, areMore) =>
    areMore
      ? `${names} aren't there any more, and will come back as they were. If you have moved or renamed them, the agent's changes stay in their new places.`
      : `${names} isn't there any more, and will come back as it was. If you have moved or renamed it, the agent's changes stay in its new place.`,
  away: (names, areMore) =>
    areMore
      ? `${names} aren't there any more. If you have moved or renamed them, they stay in their new places.`
      : `${names} isn't there any more. If you have moved or renamed it, it stays in its new place.`,
  beside: names =>
    `What was written right beside the agent's lines in ${names}, or among them, stays. Check afterwards that it still fits.`,
  out: names =>
    `Where lines were deleted in ${names} since, with others around them, they don't come back as they were before the agent's changes.`,
  cut: names => `If you have moved lines of the agent's from ${names} elsewhere, they stay there.`,
}
