/** The project's board, notes and sprints on the team server: what goes up, and what teammates' changes do here. */
import { newId } from '../../../shared/basics/newId'
import { sameValue } from '../../../shared/basics/sameValue'
import { justAfter } from '../../../shared/basics/timestamp'
import type { BoardCard } from '../../../shared/board/board'
import { withHeard } from '../../../shared/documents/mergeTexts'
import { isScratchpad, type Note } from '../../../shared/documents/notes'
import { type Sprint, stillClosed } from '../../../shared/planning/sprints'
import { withOwnChanges } from '../../../shared/server/teamCards'
import { inboxItemFor } from '../../../shared/tasks/inbox'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { untilGitIsDone } from '../../files/listFile'
import { bothChanges } from '../../files/project/noteFiles'
import { difference, isOlder, withChanges } from '../../files/versions'
import type { Office } from '../office'

/** A change made here. */
export type LocalChange = {
  readonly card?: BoardCard
  readonly cards?: readonly BoardCard[]
  readonly sprint?: Sprint
  /** A scratchpad is removed from the server instead. */
  readonly note?: Note
  readonly deleteCard?: string
  readonly deleteNote?: string
}

/** A change made on another computer. */
export type RemoteChange = {
  readonly cards?: readonly BoardCard[]
  /** Those of the cards that were changed here too, as they and this computer both had them last. */
  readonly agreedCards?: ReadonlyMap<string, BoardCard>
  readonly sprints?: readonly Sprint[]
  readonly agreedSprints?: ReadonlyMap<string, Sprint>
  readonly notes?: readonly Note[]
  readonly agreedNotes?: ReadonlyMap<string, Note>
  readonly deleteCard?: string
  readonly deleteNote?: string
}

/** A task under way here, with its card and those that run with it. */
export type CardRun = {
  readonly taskId: string
  readonly cardIds: readonly string[]
  /** A run of the card on another computer that somebody stopped from here. */
  readonly ended?: string | undefined
}

/** A card that another computer runs. */
export type OtherRun = { readonly cardId: string; readonly taskId: string; readonly userId: string }

/** Keeps a project and its copy on the team server together, until it is stopped. */
export type TeamSync = {
  /** Absent when nobody is signed in. */
  readonly userId?: string
  readonly stop: () => void
  readonly push: (change: LocalChange) => Promise<void>
  /** Has each run here that began on another computer before give way to that one. */
  readonly settleRuns?: () => Promise<void>
}

/** What a sync reads of a project, and where it brings other computers' changes. */
export type SyncTarget = {
  readonly board: () => readonly BoardCard[]
  /** Those of some cards that are on the board, without a look through all of it. */
  readonly cards: (ids: Iterable<string>) => readonly BoardCard[]
  /** The latest cards that were deleted here, by id. */
  readonly deletedCards: () => readonly string[]
  readonly notes: () => readonly Note[]
  /** The ids of those that couldn't be written to their files yet. */
  readonly unsavedNotes: () => ReadonlySet<string>
  readonly deletedNotes: () => readonly string[]
  readonly sprints: () => readonly Sprint[]
  readonly applyRemote: (change: RemoteChange) => void
  readonly runs: () => readonly CardRun[]
  /**
   * Leaves a run's cards to the computers that have them. `cards` are as the team has them, and `agreed` as they were when
   * both had the same. Gives what the cards here are made from now.
   */
  readonly giveWay: (
    run: CardRun,
    others: readonly OtherRun[],
    cards: readonly BoardCard[],
    agreed: ReadonlyMap<string, BoardCard>,
  ) => readonly BoardCard[]
}

/** How long changed cards are gathered before they go up together. */
const PUSH_AFTER_MS = 300

const PUMP_AFTER_MS = 1000

export const sharingMethods = {
  syncTarget(this: Office): SyncTarget {
    return {
      board: () => this.board.list,
      cards: ids => this.board.withIds(ids),
      deletedCards: () => this.state.deletedCards,
      notes: () => this.teamNotes,
      unsavedNotes: () => new Set(this.notesDue.keys()),
      deletedNotes: () => this.state.deletedNotes,
      sprints: () => this.sprints,
      applyRemote: change => this.applyRemote(change),
      runs: () => this.cardRuns(),
      giveWay: (...run) => this.giveWay(...run),
    }
  },

  /** Takes another sync, or none. Cards that changed without one, or while this one started, go up now. */
  setSync(this: Office, sync: TeamSync | undefined): void {
    this.sync?.stop()
    this.sync = sync
    this.joined.abort()
    this.notifyMyReviews()
    this.flushSoon()
  },

  /** Sends one change up at once. One that fails isn't tried again: the next start of the sync makes up for it. */
  push(this: Office, change: LocalChange): void {
    if (!this.sync) return
    for (const { id } of [change.card ?? [], change.cards ?? []].flat()) this.pushCards.delete(id)
    this.sync.push(change).catch((error: unknown) => console.error('Team sync failed', error))
  },

  /** Sends the changed cards up together, a moment after the last change. */
  flushSoon(this: Office): void {
    if (!this.sync || !this.pushCards.size) return
    this.setTimer('team push', PUSH_AFTER_MS, () => {
      const cards = this.board.withIds(this.pushCards)
      this.pushCards.clear()
      if (cards.length) this.push({ cards })
    })
  },

  /** Takes over what changed on another computer. Only what was changed here too is sent. */
  applyRemote(this: Office, change: RemoteChange): void {
    if (this.disposed) return
    this.heardTeamAt = Date.now()
    const { cards = [], sprints = [], notes = [] } = change
    if (sprints.length) this.takeRemoteSprints(change)
    if (cards.length || change.deleteCard !== undefined) this.takeRemoteCards(change)
    if (notes.length || change.deleteNote !== undefined) this.takeRemoteNotes(change)
  },

  /** A teammate may have changed a sprint before they heard that it has ended. Then they hear of it again. */
  takeRemoteSprints(this: Office, { sprints = [], agreedSprints }: RemoteChange): void {
    const remote = new Map(
      sprints.map(theirs => {
        const [before, mine] = [agreedSprints?.get(theirs.id), this.sprintById(theirs.id)]
        return [theirs.id, stillClosed(before && mine ? sprintOfBoth(before, mine, theirs) : theirs, mine)]
      }),
    )
    const here = new Set(this.sprints.map(({ id }) => id))
    this.sprints = [
      ...this.sprints.map(sprint => remote.get(sprint.id) ?? sprint),
      ...sprints.filter(({ id }) => !here.has(id)),
    ]
    for (const sprint of sprints) this.sprintSeen.set(sprint.id, sprint)
    this.saveSprints()
    this.pumpSprints()
  },

  takeRemoteCards(this: Office, { cards = [], agreedCards, deleteCard: deleted }: RemoteChange): void {
    const before = cards.map(({ id }) => this.board.get(id))
    const received = new Set<string>()
    cards.forEach((theirs, at) => {
      const [agreed, mine] = [agreedCards?.get(theirs.id), before[at]]
      const card = agreed && mine ? withOwnChanges(agreed, mine, theirs) : theirs
      if (card === theirs) received.add(card.id)
      else this.pushCards.add(card.id)
      this.board.put(this.receivedCard(card))
    })
    // Somebody changed them since they were deleted here, so the team has them still.
    const back = new Set(cards.map(({ id }) => id))
    this.state.deletedCards = this.state.deletedCards.filter(id => !back.has(id))
    const gone = this.board.get(deleted)
    if (gone) this.board.delete(gone.id)
    this.saveBoard(received)
    if (gone) {
      this.keepDeletion('deletedCards', gone.id)
      this.tellDeleted(gone)
      this.stopDeleted(gone, true)
    }

    for (const card of cards) this.refreshOutcome(card)
    cards.forEach(({ id }, at) => {
      const [old, card] = [before[at], this.board.get(id)]
      if (old && card) this.followTeammate(old, card)
    })
    this.watchPullRequests()
    // A card here may have waited for a teammate's.
    const isDone = cards.some(({ column }, at) => column === 'done' && before[at]?.column !== 'done')
    if (isDone || deleted !== undefined) this.freeWaiting()
    // Or for one that won't be done by itself now, or will again.
    const isStop = cards.some(({ id }, at) => {
      const [old, card] = [before[at], this.board.get(id)]
      return old?.blocked !== card?.blocked || old?.stoppedRun !== card?.stoppedRun
    })
    if (isStop) this.queueWaitCheck()
    // What that computer starts next comes a moment later, and mustn't start here too.
    if (!this.timers.has('team pump')) this.setTimer('team pump', PUMP_AFTER_MS, () => this.pumpSprints())
  },

  /** A teammate deleted a card on which an agent here is at work: its person hears it where tasks report that ended. */
  tellDeleted(this: Office, { id, title, taskId }: BoardCard): void {
    const task = this.taskById(taskId)
    if (!task || !isUnderWay(task)) return
    const branch = this.state.worktrees.get(id)?.branch
    const kept = branch ? ` What was done is kept on the branch ${branch}.` : ''
    const report = `Stopped: a teammate deleted the card “${title}”.${kept}`
    const { agentId } = task
    this.toInbox(
      inboxItemFor({ id: newId(), at: Date.now(), taskId: task.id, title, agentId, ok: false, report }),
    )
    this.emit({ type: 'attention', agentId, reason: 'stopped', text: report })
  },

  /** A note that is a private scratchpad by now isn't the team's any more, whatever still comes in for it. */
  takeRemoteNotes(this: Office, { notes = [], agreedNotes, deleteNote: deleted }: RemoteChange): void {
    // Taken over by half, its words would come once more beside themselves.
    if (notes.length && untilGitIsDone(this.folder)) throw new Error(NOT_YET)
    const noteOf = (noteId: string): Note | undefined => this.notes.find(({ id }) => id === noteId)
    this.state.deletedNotes = this.state.deletedNotes.filter(id => notes.every(remote => remote.id !== id))
    for (const remote of notes) {
      const local = noteOf(remote.id)
      if (local?.individual) {
        this.push({ note: local }) // Made private while the server was away, it was left there.
        continue
      }
      const { createdAt, visibility } = local ?? remote
      // From a server that couldn't tell them apart yet, an agent's document came as a scratchpad.
      const isLearnt = !local || (isScratchpad(local) && !isScratchpad(remote))
      const { createdBy, ownerId, source, kind, team } = isLearnt ? remote : local
      const theirs = { ...remote, createdAt, createdBy, visibility, ownerId, source, kind, team }
      const before = agreedNotes?.get(remote.id)
      // Once all of it was sent, nobody has it from elsewhere any more.
      if ((before ?? local)?.body.trim() === local?.body.trim()) this.notesHeard.delete(remote.id)
      const heard = this.notesHeard.get(remote.id)
      const written = this.putNote(local && before ? withOurChanges(before, local, theirs, heard) : theirs)
      if (written !== theirs) this.push({ note: written }) // It holds more than they know.
    }
    if (deleted !== undefined && !noteOf(deleted)?.individual) this.dropNote(deleted)
    this.emit({ type: 'notes', notes: this.notes })
    // Nor does one count as taken over.
    if (notes.some(({ id }) => this.notesDue.has(id))) throw new Error(NOT_YET)
  },
}

const NOT_YET = "A teammate's note can't be saved yet."

/**
 * Their version of a sprint with what changed here since both were the same; theirs itself when it has all that. Of what
 * both changed, the newer version's counts.
 */
const sprintOfBoth = (before: Sprint, mine: Sprint, theirs: Sprint): Sprint => {
  const [newer, older] = isOlder(mine, theirs) ? [theirs, mine] : [mine, theirs]
  const both = stillClosed(withChanges(before, newer, older), theirs)
  if (difference(theirs, both) !== 'content') return theirs
  // Others may have heard of the one from here already. Only a new time tells them that there is more.
  return { ...both, updatedAt: justAfter(newer.updatedAt ?? 0, both) }
}

/** Their note with what changed here since both were the same; theirs itself when it has all that. */
const withOurChanges = (before: Note, mine: Note, theirs: Note, heard: string | undefined): Note => {
  const { title, cardIds } = before
  const body = heard === undefined ? before.body : withHeard(before.body, heard, theirs.body)
  const both = bothChanges({ ...mine, title, body, cardIds }, mine, theirs)
  const isSame =
    both.title === theirs.title &&
    both.body.trim() === theirs.body.trim() &&
    sameValue(both.cardIds, theirs.cardIds)
  return isSame ? theirs : both
}
