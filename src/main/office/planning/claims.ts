/** Files that a card needs beyond those it named. Where another running card has one, it waits for that card. */
import { existsSync } from 'node:fs'
import { basename, isAbsolute, join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { unique } from '../../../shared/basics/lists'
import { isAre } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { holderOf } from '../../../shared/board/touches'
import { hasConflictMarks } from '../../files/conflictMarks'
import { writeInFolderSoon } from '../../files/inFolder'
import { pathWithin } from '../../files/isWithin'
import { readIfThere } from '../../files/readFile'
import { fileMark } from '../../files/replaceFile'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

/** Says to the agents what each running card edits. The app never reads it. */
const CLAIMS_FILE = `${DATA_FOLDER}/claims.json`

type Held = { readonly path: string; readonly holder: BoardCard }

export const claimsMethods = {
  /** Whether a card keeps others from its files: while an agent works on it, or is about to. */
  holdsFiles(this: Office, card: BoardCard): boolean {
    const isAgents = card.column === 'doing' && this.isAgentCard(card)
    return isAgents && this.isRunning(this.board.get(card.bundledWith) ?? card)
  },

  /** Writes down which files the running cards hold, when that has changed. Nobody waits for it. */
  async writeClaims(this: Office): Promise<void> {
    const holding = this.board.inColumn('doing').filter(card => this.holdsFiles(card))
    const claims = holding
      .filter(({ bundledWith }) => !bundledWith)
      .map(({ id, title, assignee: agent, files = [], startedAt: since }) => {
        const ofRiders = holding.flatMap(other => (other.bundledWith === id ? (other.files ?? []) : []))
        return [id, { title, agent, files: unique([...files, ...ofRiders]), since }]
      })
    const text = `${JSON.stringify(Object.fromEntries(claims), undefined, 2)}\n`
    const file = join(this.folder, CLAIMS_FILE)
    // Git may have set it back, or left a conflict in it.
    const isThere = text === this.claimsWritten && fileMark(file) === this.claimsMark
    const mustLeave = (): boolean => this.leavesLists() && !hasConflictMarks(readIfThere(file) ?? '')
    if (isThere || !this.hasFolder() || mustLeave()) return
    this.claimsWritten = text
    // Files are held whether or not the agents can read about it.
    await writeInFolderSoon(this.folder, CLAIMS_FILE, text).catch(() => undefined)
    this.claimsMark = fileMark(file)
  },

  /** Where a card's agent finds that file. A checkout has no current one of its own. */
  claimsFileFor(this: Office, card: BoardCard): string {
    return worksApart(this, card) ? join(this.folder, CLAIMS_FILE) : CLAIMS_FILE
  },

  /** What an agent has to know that works in the project's own folder; nothing where it has a checkout, or git isn't used. */
  stashAdvice(this: Office, card: BoardCard): string | undefined {
    if (worksApart(this, card) || !existsSync(join(this.folder, '.git'))) return undefined
    return "Others work in this folder too. To set your changes aside for a moment, name your own files: `git stash push -- <files>`. Without names git takes everybody's, and may not give them back."
  },

  /** Why an agent can't write a file now: in the folder that they share, another running card holds it. */
  heldWrite(this: Office, agent: LiveAgent, file: string): string | undefined {
    const card = this.turnWork(agent)?.card
    if (!card || worksApart(this, card)) return undefined
    const runner = agent.turn?.runner
    const [held] = heldAgainst(this, card, [(runner && inProject(runner.folder, file)) ?? file])
    return (
      held &&
      `${held.path} is being edited by “${held.holder.title}”, another running card. Call claim_files for it: you'll finish what else you can, and this card picks up by itself once that card is done.`
    )
  },

  /** An agent claims files for its card. Gives what it is to do. */
  claimFilesFor(this: Office, agent: LiveAgent, asked: readonly string[]): ToolReply {
    const card = this.turnWork(agent)?.card
    if (!card) return refusal('claim_files is for a task on a card.')
    const paths = unique(
      asked.map(path => inProject(this.folder, path.trim()) ?? path.trim()).filter(Boolean),
    )
    if (!paths.length) return refusal('Name the files you need to edit.')
    const held = heldAgainst(this, card, paths)
    const ownBranch = hasCheckout(this, card)
    const granted = ownBranch ? paths : paths.filter(path => !held.some(each => each.path === path))
    this.saveCard({ id: card.id, claims: unique([...(card.claims ?? []), ...granted]) })
    const claimed = granted.length ? `Claimed ${granted.join(', ')}. ` : ''
    if (!held.length) return { text: `${claimed}Carry on.` }
    if (ownBranch) return { text: claimed + editedElsewhere(held) }

    const holders = holdersOf(held)
    const names = held.map(({ path }) => basename(path)).join(', ')
    const claimWait = {
      on: unique([...(card.claimWait?.on ?? []), ...holders.map(({ id }) => id)]),
      label: `Waiting for ${names}, which ${titlesOf(holders)} ${isAre(holders)} editing`,
    }
    this.saveCard({ id: card.id, claimWait })
    return { text: claimed + waitForHolders(held) }
  },

  /**
   * At the end of its turn, parks a task that was told to wait for files, or has it go on where their holders have come
   * to wait for this card. Gives whether the task isn't over.
   */
  claimPark(this: Office, taskId: string): boolean {
    const task = this.taskById(taskId)
    const card = this.cardForTask(taskId)
    if (!task || !card?.claimWait) return false
    const { on, label } = card.claimWait
    this.saveCard({ id: card.id, claimWait: undefined })
    const holders = this.unfinished(on).flatMap(id => this.board.get(id) ?? [])
    if (!holders.length) return false
    this.updateTask(task, { endedDone: undefined })
    const ahead = holders.filter(holder => this.holdsFiles(holder) || !this.waitsOnCard(holder.id, card.id))
    if (ahead.length) {
      const ids = ahead.map(({ id }) => id)
      this.park(card, task, ids, { reason: label, kind: 'parked', label })
    } else {
      const prompt = `The files you were waiting for are free now: ${titlesOf(holders)} ${isAre(holders)} waiting for this card. Claim them again with claim_files, make your changes, and finish “${card.title}”.`
      this.enqueue(this.mustGet(task.agentId), { prompt, source: 'task', taskId })
    }
    return true
  },
}

const hasCheckout = ({ state }: Office, { id, parentId }: BoardCard): boolean =>
  state.worktrees.has(parentId ?? id)

/** Whether a card works in a checkout of its own, or will. */
const worksApart = (office: Office, card: BoardCard): boolean =>
  office.settings.isolation === 'worktree' || hasCheckout(office, card)

/** Those of the files that other running cards keep from a card. One outside the project is never held. */
const heldAgainst = (office: Office, card: BoardCard, files: readonly string[]): readonly Held[] => {
  const holding = office.board
    .inColumn('doing')
    .filter(other => other.id === card.id || office.holdsFiles(other))
  return files.flatMap(file => {
    const path = inProject(office.folder, file)
    const holder = path && holderOf(path, holding, card.id, office.settings.hotFiles)
    return holder ? { path, holder } : []
  })
}

/** A path as Touches name it; nothing for one outside the project. */
const inProject = (folder: string, path: string): string | undefined =>
  isAbsolute(path) ? pathWithin(folder, path) : path

const holdersOf = (held: readonly Held[]): readonly BoardCard[] => unique(held.map(({ holder }) => holder))

const titlesOf = (cards: readonly BoardCard[]): string => cards.map(({ title }) => `“${title}”`).join(' and ')

const editedElsewhere = (held: readonly Held[]): string => {
  const holders = holdersOf(held)
  const [edit, their] = holders.length > 1 ? ['edit', 'their'] : ['edits', 'its']
  const paths = held.map(({ path }) => path).join(', ')
  return `${titlesOf(holders)} also ${edit} ${paths} on ${their} own branch; edit your copy as needed. Whichever lands second is rebased on the first.`
}

const waitForHolders = (held: readonly Held[]): string => {
  const lines = held.map(({ path, holder }) => `${path} is being edited by “${holder.title}”`)
  const them = held.length > 1 ? 'them' : 'it'
  const thoseAre = holdersOf(held).length > 1 ? 'those cards are' : 'that card is'
  return `${lines.join('; ')}. Don't edit ${them}, and don't ask the other card to make your change. Finish everything else you can without ${them}, then end your turn: this card waits and picks up by itself once ${thoseAre} done.`
}
