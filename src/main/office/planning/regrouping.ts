/** Merging, splitting and bundling cards that haven't started. No requirement is lost, and no wait ends early. */
import { unique } from '../../../shared/basics/lists'
import type { BoardCard, CardPatch } from '../../../shared/board/board'
import { briefFrom, contextOf, doneWhenItems, partsFromBrief } from '../../../shared/board/briefs'
import { isPerson, reviewerOf } from '../../../shared/board/people'
import type { PlanEntry } from '../../../shared/planning/autopilot'
import { isConsolidatable, type MergeDraft, type SplitChild } from '../../../shared/planning/consolidation'
import { depsOf, entriesOf, runLive } from '../../../shared/planning/run/runRules'
import { findLoop } from '../../../shared/planning/waitLoops'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { isDraft } from '../../../shared/tasks/tasks'
import type { Office } from '../office'

export const regroupingMethods = {
  /** The first card becomes the draft, and the others are closed. */
  mergeCards(this: Office, cardIds: readonly string[], draft: MergeDraft): void {
    const cards = this.board.withIds(unique(cardIds)).filter(isConsolidatable)
    const [first, ...others] = cards
    if (!first || !others.length) return
    const ids = others.map(({ id }) => id)
    if (this.mergeWouldLoop(first.id, ids)) {
      const text = `Didn't merge ${this.titles(ids)} into “${first.title}”: another card comes between them, so neither could ever start.`
      return this.tell(text, 'error')
    }
    const files = unique(cards.flatMap(card => card.files ?? []))
    const keep = this.saveSections(first, {
      title: draft.title.trim() || first.title,
      problem: draft.problem.trim(),
      solution: draft.solution.trim(),
      doneWhen: draft.doneWhen.trim(),
      ...(files.length > 0 && { files }),
      draftBrief: undefined,
    })
    for (const other of others) this.closeAsMerged(other, keep)
    this.tell(`Merged ${this.titles(ids)} into “${keep.title}”.`)
    this.note(
      this.leadId,
      `The user merged cards ${ids.join(', ')} into card ${keep.id} “${keep.title}” (Consolidate). The merged cards are closed; work from ${keep.id}.`,
    )
  },

  /** Changes a card's sections, and writes its brief anew from them. Its Context stays. */
  saveSections(this: Office, card: BoardCard, patch: CardPatch): BoardCard {
    const { problem } = patch
    const said = contextOf(card.description)
    const context = said && problem?.includes(said) ? undefined : said
    const brief = problem && { description: briefFrom({ ...card, ...patch, context }) }
    return this.saveCard({ id: card.id, ...patch, ...brief }, this.leadId)
  },

  /** Whether the kept card would wait on a card that waits on one of those it takes in. */
  mergeWouldLoop(this: Office, keepId: string, dropIds: readonly string[]): boolean {
    const waitsOn = (id: string): readonly string[] =>
      openWaits(this, id)
        .map(other => (dropIds.includes(other) ? keepId : other))
        .filter(other => other !== id)
    return findLoop([keepId], waitsOn) !== undefined
  },

  closeAsMerged(this: Office, closed: BoardCard, { id: keepId, title }: BoardCard): void {
    const { id } = closed
    const keep = this.board.get(keepId)
    const { mergedFrom = [], blockedBy = [], ownerAnswers = [] } = keep ?? {}
    const answers = [...ownerAnswers, ...(closed.ownerAnswers ?? [])]
    const waits = unique([
      ...blockedBy,
      ...openWaits(this, id).filter(other => !isAfter(this, other, keepId)),
    ])
    this.saveCard(
      {
        id: keepId,
        mergedFrom: unique([...mergedFrom, id]),
        ...(waits.length > 0 && { blockedBy: waits }),
        ...(answers.length > 0 && { ownerAnswers: answers }),
        ...(keep && careOf(this, keep, closed)),
      },
      this.leadId,
    )
    this.replaceCard(id, [keepId], { doneNote: `Merged into “${title}”`, mergedInto: keepId })
    const entries = planOf(this)
    const entry = entries.get(id)
    if (entry && !entry.skipped && !entries.has(keepId)) this.takeOverEntry(entry, closed, keepId)
    else if (entry) this.changeEntry(id, { skipped: `Merged into “${title}”.`, mergedInto: keepId })
  },

  /** A card from outside the plan does the work of one that is in it, and stands in To do if that one did. */
  takeOverEntry(this: Office, entry: PlanEntry, closed: BoardCard, keepId: string): void {
    const { assignee, column } = this.board.get(keepId) ?? {}
    const after = (entry.after ?? []).filter(other => !isAfter(this, other, keepId))
    const card = this.saveCard(
      {
        id: keepId,
        assignee: assignee || entry.agentId,
        ...(column === 'backlog' && closed.column === 'todo' && { column: 'todo', order: this.nextOrder() }),
      },
      this.leadId,
    )
    this.replaceEntry(entry.cardId, [{ ...entry, cardId: keepId, after }])
    this.replanAssignee(card)
  },

  /** Puts smaller cards in the place of one. Gives their ids, or nothing when it stays whole. */
  splitCard(this: Office, cardId: string, children: readonly SplitChild[]): readonly string[] | undefined {
    const card = this.board.get(cardId)
    if (!card || !isConsolidatable(card) || card.taskId) return undefined
    const { title, column, assignee, scope, sprintId, blockedBy: before = [] } = card
    const context = partsFromBrief(card.description)?.context
    if (!keepsAll(card, children)) {
      this.tell(
        `Didn't split “${title}”: the smaller cards have to keep every Done when item and file.`,
        'error',
      )
      return undefined
    }
    const ids: string[] = []
    for (const child of children) {
      const { problem, solution, doneWhen, files, after = [] } = child
      const sections = { problem, solution, doneWhen, scope, ...(files.length > 0 && { files }) }
      const blockedBy = unique([...before, ...after.flatMap(at => ids[at] ?? [])])
      const made = {
        title: child.title,
        ...sections,
        description: briefFrom({ ...sections, context }),
        ...careOf(this, card),
        kind: card.kind,
        column,
        assignee,
        sprintId,
      }
      const { id } = this.saveCard({ ...made, ...(blockedBy.length > 0 && { blockedBy }) }, this.leadId)
      this.saveCard({ id, splitFrom: cardId, ownerAnswers: card.ownerAnswers })
      ids.push(id)
    }
    this.replaceCard(cardId, ids, { doneNote: `Split into ${ids.length} cards`, splitInto: ids })
    const entry = planOf(this).get(cardId)
    if (entry) this.splitEntry(entry, ids, children)
    this.tell(`Split “${title}” into ${this.titles(ids)}.`)
    this.note(
      this.leadId,
      `The user split card ${cardId} “${title}” into ${ids.join(', ')} (Optimize). It's closed; work from those.`,
    )
    return ids
  },

  /** Closes a card whose work others take over. What waited on it waits on them, and its own task never runs. */
  replaceCard(this: Office, id: string, by: readonly string[], closing: CardPatch): void {
    const card = this.board.get(id)
    const task = this.taskById(card?.taskId)
    if (task && isDraft(task.status)) {
      this.settleDraft(task)
      this.updateTask(task, { status: 'superseded', result: `${closing.doneNote}.`, runOf: id })
    } else if (card && task && isUnderWay(task)) this.supersede(card, task, `merged into ${this.titles(by)}`)
    this.relinkDep(id, ...by)
    for (const note of this.notes)
      if (note.cardIds.includes(id)) this.saveNote({ id: note.id, cardIds: unique([...note.cardIds, ...by]) })
    const isHeldBack = this.isHeldBack(id)
    this.moveCard(id, 'done')
    this.saveCard({ id, ...closing, runsWith: undefined }, this.leadId)
    if (isHeldBack) this.saveRun({ heldBack: this.withHeldBack(by) })
    if (!hasPlan(this)) return
    this.changeEntries(({ cardId, after }) => {
      if (!after?.includes(id)) return undefined
      return {
        after: unique(after.flatMap(other => (other === id ? by : other))).filter(other => other !== cardId),
      }
    })
  },

  /** Has cards of one agent run in the task of the first. */
  bundleCards(this: Office, cardIds: readonly string[]): void {
    const cards = this.board
      .withIds(unique(cardIds))
      .filter(({ column, taskId }) => column === 'todo' && !taskId)
    const [head, ...others] = cards
    if (!head || !others.length || others.some(({ assignee }) => assignee !== head.assignee)) return
    const ids = others.map(({ id }) => id)
    this.saveCard({ id: head.id, runsWith: unique([...(head.runsWith ?? []), ...ids]) }, this.leadId)
    this.tell(`${this.titles(ids)} will run with “${head.title}”, in one task.`)
  },
}

/** Whether the run's plan still counts. */
const hasPlan = ({ state: { autopilot } }: Office): boolean =>
  autopilot.status === 'awaiting' || runLive(autopilot)

const planOf = (office: Office): ReadonlyMap<string, PlanEntry> =>
  entriesOf(hasPlan(office) ? office.state.autopilot.plan : [])

/** The open cards that one waits on, by the plan and by the board. */
const openWaits = (office: Office, id: string): readonly string[] =>
  office.unfinished(depsOf(planOf(office).get(id), office.board.get(id)))

/** Whether one card comes after another, or is it. */
const isAfter = (office: Office, id: string, firstId: string): boolean =>
  findLoop([firstId], each => (each === firstId ? [id] : openWaits(office, each))) !== undefined

/** How closely work is looked at that several cards ask for: as closely as any of them wants it. */
const careOf = (
  { settings }: Office,
  ...cards: readonly BoardCard[]
): Pick<CardPatch, 'sensitive' | 'stakes' | 'reviewer'> => {
  const isLow = cards.every(({ stakes }) => stakes === 'low')
  // A person who is to see one of them, by the project's settings too, isn't replaced by an agent.
  const seen = cards.find(card => isPerson(reviewerOf(card, settings))) ?? cards.find(card => card.reviewer)
  return {
    sensitive: cards.some(({ sensitive }) => sensitive) || undefined,
    stakes: cards.some(({ stakes }) => stakes === 'high') ? 'high' : isLow ? 'low' : undefined,
    reviewer: seen?.reviewer,
  }
}

const keepsAll = ({ doneWhen, files = [] }: BoardCard, children: readonly SplitChild[]): boolean => {
  const items = doneWhenItems(doneWhen)
  const theirs = children.flatMap(child => doneWhenItems(child.doneWhen))
  return (
    children.length > 1 &&
    theirs.length === items.length &&
    items.every(item => theirs.includes(item)) &&
    files.every(file => children.some(child => child.files.includes(file)))
  )
}
