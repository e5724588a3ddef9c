/** Files that agents' commands wrote: edits are recorded as they happen, but a spreadsheet or a PDF is made by a program. */
import { basename, join, relative } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Task } from '../../../shared/tasks/tasks'
import { repositoryOf } from '../../files/gitSettings'
import { filesNow } from '../../files/projectFiles'
import { lastWritten, writtenSince } from '../../git/since'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

/** A command may rewrite thousands, and the project's state keeps the names for as long as the turn. */
export const MOST_NAMED = 200

export const madeFilesMethods = {
  /**
   * Notes on a turn what its commands have written. In the project's folder others may work at the same time, so only those
   * files count there that the agent or its commands name.
   */
  async noteWritten(this: Office, agent: LiveAgent, turn: TurnRecord): Promise<void> {
    if (!turn.ranCommands || turn.runner) return
    const { cwd, startedAt, wtCard } = turn
    const checkout = this.state.worktrees.get(wtCard ?? '')
    const written = checkout
      ? await writtenSince(cwd, startedAt, checkout.base)
      : await namedIn(this.wordsOf(agent, turn), this.folder, startedAt)
    const paths = written
      .map(file => join(checkout ? cwd : this.folder, file))
      .filter(path => !turn.files.has(path))
    if (!paths.length) return
    turn.byCommands = paths.slice(0, MOST_NAMED)
    turn.moreByCommands = paths.length - turn.byCommands.length || undefined
  },

  /** What an agent has said and run in a turn. */
  wordsOf(this: Office, { info }: LiveAgent, { startedAt }: TurnRecord): string {
    const { list } = this.chatOf(info.id)
    const said = list
      .slice(list.findLastIndex(({ at }) => at < startedAt) + 1)
      .flatMap(message => (message.kind === 'assistant' ? message.text : []))
    const ran = this.state.commands.flatMap(({ agentId, at, command }) =>
      agentId === info.id && at >= startedAt ? command : [],
    )
    return [...said, ...ran].join('\n')
  },

  /** Notes on a task what the commands of all its turns wrote. */
  noteMadeFiles(this: Office, { id }: Task): void {
    const folder = this.state.worktrees.get(this.worktreeCardFor(id) ?? '')?.path ?? this.folder
    const edited = new Set(this.changedBy(id))
    const written = this.state.turns.flatMap(({ taskId, byCommands = [] }) =>
      taskId === id ? byCommands.map(path => relative(folder, path)) : [],
    )
    const madeFiles = unique(written).filter(file => !edited.has(file))
    const task = this.taskById(id)
    if (task && madeFiles.length) this.updateTask(task, { madeFiles })
  },
}

const namedIn = async (text: string, folder: string, since: Timestamp): Promise<readonly string[]> => {
  const isNamed = (file: string): boolean => {
    const name = basename(file)
    return name.includes('.') && text.includes(name)
  }
  if (repositoryOf(folder)) return (await writtenSince(folder, since)).filter(isNamed)
  // Without git, only a look at all files finds them.
  return lastWritten(folder, (await filesNow(folder)).filter(isNamed), since)
}
