/**
 * What undoing some turns would make of their files, and what it would lose. Everything that undoes turns goes by this, and
 * nothing is touched before it is known.
 */
import { relative } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import { andList, andMore } from '../../../shared/basics/words'
import { pathsOf, type TurnChanges } from '../../../shared/chat/work'
import { isCut, isSameLoss, lossWords, type UndoLoss, type UndoOutlook } from '../../../shared/chat/undo'
import { type TakenOut, takeOut } from '../../../shared/documents/withoutChange'
import {
  contentMark,
  isKept,
  leftText,
  NO_FILE,
  originalMark,
  originalText,
  type Restored,
  sha1,
  textIn,
} from '../../files/project/checkpoints'
import type { Office } from '../office'
import { movedTo } from './movedFile'

type TurnFile = TurnChanges['files'][number]

/** One of the turns that are undone together. */
export type UndoStep = {
  readonly turn: TurnChanges
  readonly files: readonly Restored[]
  /** What it loses of what was written by hand, or leaves, */
  readonly losses: readonly UndoLoss[]
  /** and the other turns of which it would lose something, with the files. */
  readonly builtOn: readonly BuiltOn[]
}

type BuiltOn = { readonly path: string; readonly by: TurnChanges }

/** What a file holds once the turns after one are undone. */
type Content = {
  /** Where it is: the person may have renamed it. */
  readonly place: string
  readonly mark: string | undefined
  readonly text: () => string | undefined
}

type PlannedFile = {
  readonly restored: Restored
  readonly becomes: Content
  readonly losses: readonly UndoLoss[]
  readonly builtOn?: BuiltOn
}

export const undoPlanMethods = {
  /** Plans to undo some turns, which come the newest first. */
  planUndo(this: Office, turns: readonly TurnChanges[]): readonly UndoStep[] {
    const all = [...this.state.turns, ...this.editsUnderWay()]
    const contents = new Map<string, Content>()
    return turns.map(turn => {
      const others = all.slice(all.indexOf(turn) + 1).filter(other => !other.undone && !turns.includes(other))
      const files = turn.files.map(file => {
        const { path } = file
        const by = others.find(other => other.files.some(each => each.path === path))
        const planned = this.planFile(turn, file, { now: contents.get(path) ?? this.contentNow(file), by })
        contents.set(path, planned.becomes)
        return planned
      })
      return {
        turn,
        files: files.map(({ restored }) => restored),
        losses: files.flatMap(file => file.losses),
        builtOn: files.flatMap(({ builtOn }) => builtOn ?? []),
      }
    })
  },

  /** The same for one of its files. `by` is the next turn that edited it and stays. */
  planFile(
    this: Office,
    turn: TurnChanges,
    file: TurnFile,
    { now, by }: { readonly now: Content; readonly by: TurnChanges | undefined },
  ): PlannedFile {
    const { path, existed, left } = file
    const { place } = now
    const isAsLeft = now.mark !== undefined && now.mark === left
    const taken = isAsLeft ? undefined : this.textWithout(turn, file, { now, next: by })
    const found = originalMark(this.checkpointDir, turn.id, file)
    const becomes: Content = taken
      ? { place, mark: sha1(taken.text), text: () => taken.text }
      : {
          place,
          mark: found,
          text: () => (existed ? originalText(this.checkpointDir, turn.id, file) : undefined),
        }
    const isLost = !isAsLeft && taken?.clashes !== false
    // It may not fit any more without what it stands beside. Another agent's work isn't put at that risk.
    const isBeside = !!taken?.isBeside
    const kind = lossOf(file, { now, isLost, isWhole: becomes.mark === found }) ?? (isBeside && 'beside')
    const lines = isLost ? taken?.lostLines : 0
    const kinds = [kind, taken?.staysOut && 'out', taken?.isCut && 'cut'] as const
    const losses = kinds.flatMap(each =>
      each ? { path, kind: each, mark: now.mark, ...(lines && each === kind && { lines }) } : [],
    )
    return {
      restored: { path, existed, place, text: taken?.text },
      becomes,
      ...(by && (isLost || isBeside) ? { losses: [], builtOn: { path, by } } : { losses }),
    }
  },

  /** Why some turns can't be undone, as far as the person gives up no more than this. */
  whyNotUndo(this: Office, steps: readonly UndoStep[], giveUp: readonly UndoLoss[] = []): string | undefined {
    const nameOf = (path: string): string => relative(this.folder, path)
    if (!this.hasFolder()) return "the project's folder isn't there."
    if (steps.some(({ turn }) => this.isInLostCheckout(turn)))
      return "it was done on a branch that has merged or isn't there any more."
    const builtOn = steps.flatMap(step => step.builtOn)
    if (builtOn.length) {
      const who = unique(builtOn.map(({ by }) => this.workOf(by)))
      const files = unique(builtOn.map(({ path }) => nameOf(path)))
      return `${andList(who)} changed ${andList(files)} after it, and would lose that. Undo that first.`
    }
    const unheard = steps
      .flatMap(({ losses }) => losses)
      .filter(loss => !isCut(loss) && !giveUp.some(heard => isSameLoss(heard, loss)))
    if (!unheard.length) return undefined
    return `you haven't agreed yet to what that loses. ${lossWords(unheard, nameOf).join(' ')} Press Undo again to decide.`
  },

  /** What undoing some turns would do, and why it can't be done, whatever the person gives up. */
  lookAtUndo(
    this: Office,
    turns: readonly TurnChanges[],
  ): UndoOutlook & { readonly refusal: string | undefined } {
    const steps = this.planUndo(turns)
    const losses = steps.flatMap(step => step.losses)
    const places = steps.flatMap(({ files }) => files.map(({ path, place = path }) => place))
    return { losses, places: unique(places), refusal: this.whyNotUndo(steps, losses) }
  },

  /** Why some turns can't be undone as a whole: not everything that they changed was kept as it was. */
  lackOfCopies(this: Office, turns: readonly TurnChanges[]): string | undefined {
    const isCopied =
      ({ id, files }: TurnChanges) =>
      (path: string) =>
        files.some(file => file.path === path && isKept(this.checkpointDir, id, file))
    const partly = turns.filter(
      turn => !turn.files.length || !turn.files.every(({ path }) => isCopied(turn)(path)),
    )
    const paths = unique(partly.flatMap(turn => pathsOf(turn).filter(path => !isCopied(turn)(path))))
    const names = andMore(paths.map(path => relative(this.folder, path))) || 'some of its files'
    return partly.length ? `there are no copies to put back of ${names}.` : undefined
  },

  /** A turn's work, as others know it. */
  workOf(this: Office, { taskId, agentId }: TurnChanges): string {
    const title = this.cardForTask(taskId)?.title ?? this.taskById(taskId)?.title
    return title === undefined ? this.nameOf(agentId) : `“${title}”`
  },

  contentNow(this: Office, { path, existed }: TurnFile): Content {
    const place = (existed && contentMark(path) === NO_FILE && this.newPlaceOf(path)) || path
    return { place, mark: contentMark(place), text: () => textIn(place) }
  },

  /** Where the person has moved a file that turns have edited, as far as that is certain. */
  newPlaceOf(this: Office, path: string): string | undefined {
    const turns = this.state.turns.filter(({ undone }) => !undone)
    const last = turns.findLast(({ files }) => files.some(file => file.path === path))
    const left = last?.files.find(file => file.path === path)?.left
    if (!last || left === undefined) return undefined
    const edited = new Set(turns.flatMap(({ files }) => files.map(file => file.path)))
    return movedTo(path, { left, at: last.at }, { folder: this.folder, edited })
  },

  /** A file's text without what a turn changed in it, and whether others changed the same lines after it. */
  textWithout(
    this: Office,
    turn: TurnChanges,
    file: TurnFile,
    { now, next }: { readonly now: Content; readonly next: TurnChanges | undefined },
  ): TakenOut | undefined {
    if (!file.existed) return undefined
    const edit = next?.files.find(({ path }) => path === file.path)
    const before = originalText(this.checkpointDir, turn.id, file)
    const after =
      leftText(this.checkpointDir, turn.id, file) ??
      // As the next turn found it.
      (next && edit && originalText(this.checkpointDir, next.id, edit))
    const text = now.text()
    return before === undefined || after === undefined || text === undefined
      ? undefined
      : takeOut(before, after, text)
  },
}

const lossOf = (
  { existed, left, isMixed }: TurnFile,
  { now, isLost, isWhole }: { readonly now: Content; readonly isLost: boolean; readonly isWhole: boolean },
): UndoLoss['kind'] | undefined => {
  // Of older records it isn't known what the turn left.
  if (!isMixed && (!isLost || left === undefined)) return undefined
  if (now.mark === NO_FILE) return existed ? 'gone' : 'away'
  if (!existed) return 'made'
  if (isLost && isWhole) return 'all'
  return isMixed ? 'mixed' : 'some'
}
