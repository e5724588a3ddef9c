/** Where cards share the project's folder, that folder goes to the work branch before one starts. */
import { messageOf } from '../../../shared/basics/messageOf'
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import {
  type BranchChoice,
  branchParkOptions,
  missedNewsNote,
  sharedStartPlan,
} from '../../../shared/git/workBranch'
import type { Task } from '../../../shared/tasks/tasks'
import { appView } from '../../basics/appView'
import { checkoutBranch, ensureWorkBranch, switchWithChanges } from '../../git/branches'
import { catchUp } from '../../git/catchUp'
import { lockWorktree } from '../../git/checkouts/lock'
import { catchUpOnGitHub } from '../../git/github/catchUp'
import { ghReadyLately } from '../../git/github/gh'
import { learnPromoted } from '../../git/github/promoted'
import { isClosedToGit } from '../../git/git'
import { repoState } from '../../git/repoState'
import { baseBranch, currentBranch } from '../../git/repository'
import type { Office } from '../office'
import { tellLead } from './telling'

const OWN_CHANGES_KEPT =
  "Your own changes to the files are saved, but the files don't show them now: the team has changed the same places. Ask your manager to put both together."

const ASKS_ORIGIN = 'Asking origin for the newest code'
/** An answer mostly comes sooner. */
const TELL_AFTER_MS = 1500

export const workBranchMethods = {
  /** Puts the project on its work branch for a task; false when its card has to ask the person about that first. */
  async toWorkBranch(this: Office, taskId: string): Promise<boolean> {
    const { isolation, workBranch: work } = this.settings
    if (isolation === 'worktree' || !work || this.runner()) return true
    // Two cards may start together, and only the first has to switch.
    return lockWorktree(`${this.folder}#start`, async () => {
      // Whoever works there would have files change under their hands.
      if (!this.atWorkInFolder()) await this.catchUpWork()
      return lockWorktree(this.folder, () => this.switchForTask(taskId, work))
    })
  },

  async switchForTask(this: Office, taskId: string, work: string): Promise<boolean> {
    if ((await currentBranch(this.folder)) === work) return true
    const repo = await repoState(this.folder, work).catch(() => undefined) // Then it runs where the folder is.
    const task = this.taskById(taskId)
    const plan = repo?.hasCommits ? sharedStartPlan(repo) : 'stay'
    if (!repo || plan === 'stay' || task?.status !== 'queued' || this.disposed) return true

    const { agentId, title } = task
    const current = repo.current ?? 'a detached HEAD'
    const tell = (tone: 'info' | 'error', text: string): void =>
      void this.addMessage(agentId, { kind: 'note', tone, text, ...(tone === 'info' && { technical: true }) })
    if (plan === 'switch') {
      await switchToWork(this.folder, work).then(
        () => tell('info', `Switched the project to ${work} (from ${current}) for “${title}”.`),
        (error: unknown) =>
          tell(
            'error',
            `Couldn't switch the project to ${work}, so “${title}” runs on ${current}: ${messageOf(error)}`,
          ),
      )
      return true
    }
    if (!this.cardForTask(taskId)) {
      tell(
        'info',
        `“${title}” runs on ${current}: the project has uncommitted changes, so it didn't switch to ${work}.`,
      )
      return true
    }
    this.parkInput(taskId, {
      reason: 'branch',
      question: `The project is on ${current} with ${plural(repo.dirty, 'uncommitted file')}. Cards' work goes on ${work}: commit or stash them to switch, or start on ${current} anyway.`,
      options: branchParkOptions(current, work),
    })
    return false
  },

  /** Has the work branch take in the newest code before a card starts on it. Where it can't, the lead's chat says so once. */
  async catchUpWork(this: Office, remote?: string): Promise<void> {
    const { workBranch: work } = this.settings
    if (!work || isClosedToGit(this.folder)) return
    const told = setTimeout(() => this.tellStarting(ASKS_ORIGIN), TELL_AFTER_MS)
    // What lands by pull requests alone gets nothing in another way, either.
    const catchingUp = remote ? catchUpOnGitHub(this.folder, work) : catchUp(this.folder, work)
    const missed = await catchingUp.catch((error: unknown) => {
      // The card still starts on the branch as it is.
      console.error(`Couldn't bring ${work} up to date in ${this.folder}`, error)
      return undefined
    })
    clearTimeout(told)
    this.tellStarting(undefined)
    // Others may have pushed their team.
    this.soon(() => this.leaveOutUntouched())
    const news = missed?.map(each => missedNewsNote(work, each)).join('\n\n')
    if (news && news !== this.missedNews) tellLead(this, 'info', news)
    this.missedNews = news
    // What the base has got meanwhile may be a promote that GitHub squashed.
    const base = await baseBranch(this.folder)
    if (base && base !== work && (await this.reachesGitHub(ghReadyLately)))
      this.soon(() => learnPromoted(this.folder, work, base))
  },

  /** Says on the cards that are being made ready what they wait for. */
  tellStarting(this: Office, waitsFor: string | undefined): void {
    if (this.disposed) return
    for (const id of this.preparing.keys()) {
      const task = this.taskById(id)
      if (task?.status === 'queued' && task.waitsFor !== waitsFor) this.updateTask(task, { waitsFor })
    }
  },

  /** Does with the uncommitted changes what the person chose, and starts the task. */
  async answerBranchPark(this: Office, card: BoardCard, task: Task, choice: BranchChoice): Promise<void> {
    const { workBranch: work } = this.settings
    const goesOn = (): boolean => !this.disposed && this.taskById(task.id)?.status === 'queued'
    this.updateTask(task, { status: 'queued' })
    if (work && choice !== 'here') {
      let stayed: string | undefined
      try {
        stayed = await lockWorktree(this.folder, () => {
          const other = this.atWorkInFolder()
          if (other)
            throw new Error(
              `“${other.title}” is being worked on here, and its changes would go too. Answer again once it is finished.`,
            )
          return switchToWork(this.folder, work, choice)
        })
      } catch (error) {
        const options = branchParkOptions((await currentBranch(this.folder)) ?? 'this branch', work)
        const question = `Couldn't switch to ${work}: ${messageOf(error)}`
        if (goesOn()) this.parkInput(task.id, { reason: 'branch', question, options })
        return
      }
      const kept = { commit: 'Committed the', stash: 'Stashed the', bring: 'Saved your' }[choice]
      const text = `${kept} changes and switched the project to ${work} for “${card.title}”.`
      this.addMessage(task.agentId, { kind: 'note', tone: 'info', text, technical: true })
      if (stayed) {
        const where = `Your own changes are saved on the branch ${stayed}. The project's folder is on ${work} now, which has other changes in the same places, so its files show those.`
        this.tell(appView() === 'simple' ? OWN_CHANGES_KEPT : where)
        this.note(this.leadId, `The user was told: ${where}`)
      }
    }
    if (goesOn()) await this.prepareAndEnqueue(task, { here: true })
  },

  /** A task whose agent writes in the project's own folder now. */
  atWorkInFolder(this: Office): Task | undefined {
    return this.state.tasks.list.find(
      ({ id, status }) => status === 'running' && !this.state.worktrees.has(this.worktreeCardFor(id) ?? ''),
    )
  },
}

/** Gives the branch on which the changes stayed when they were to come along and couldn't. */
const switchToWork = async (
  folder: string,
  work: string,
  keep?: Exclude<BranchChoice, 'here'>,
): Promise<string | undefined> => {
  // The answer to another card may have brought it there, and what has changed since is that card's work.
  if ((await currentBranch(folder)) === work) return undefined
  await ensureWorkBranch(folder, work)
  if (keep === 'bring') return switchWithChanges(folder, work)
  const answer = await checkoutBranch(folder, work, keep)
  if ('dirty' in answer) throw new Error('There are still uncommitted changes.')
  return undefined
}
