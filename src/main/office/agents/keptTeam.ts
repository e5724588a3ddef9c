/**
 * A team whose files are gone from the project's folder. Git may hold them in a stash or on another branch, and a cloud
 * drive may be late, so nothing is written in their place: the team goes on by a copy until they are back.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { agentPaths } from '../../agents/agentFiles'
import { besideState } from '../../files/dataDir'
import { repositoryOf } from '../../files/gitSettings'
import { keepTeamCopy, readTeamCopy, type TeamCopy } from '../../files/project/teamCopy'
import { writeText } from '../../files/store'
import { timeInName } from '../../files/timeInName'
import { BACKUPS } from '../../git/excludeList'
import { mayBringBack } from '../../git/mayBringBack'
import type { Office } from '../office'

/** By then a cloud drive would have brought them. */
const MOST_WAIT_MS = 15 * 60_000

export const keptTeamMethods = {
  teamCopy(this: Office): string {
    return besideState(this.stateFile, '.team.json')
  },

  /** Renews the copy soon. */
  keepTeam(this: Office): void {
    this.soonOnce('copy the team', () => {
      // A folder without the team has nothing to renew it from.
      if (!this.isTeamElsewhere()) keepTeamCopy(this.teamCopy(), this.folder, agentPaths(this.folder))
    })
  },

  /** The team's files as they were, while the folder has none of its agents; nothing of a new project. */
  keptTeam(this: Office): TeamCopy | undefined {
    const kept = this.isTeamElsewhere() ? readTeamCopy(this.teamCopy()) : undefined
    return kept?.size ? kept : undefined
  },

  /**
   * At opening: has the files come back that nothing else will bring. A drive had the time for that once the folder was
   * there without them for a while.
   */
  async findTeam(this: Office, hadTime = false): Promise<void> {
    if (!this.keptTeam()) return
    const isThere = this.hasFolder()
    if (isThere && repositoryOf(this.folder)) {
      if (!(await mayBringBack(this.folder, `${DATA_FOLDER}/agents`)) && !this.disposed) this.writeTeam()
    } else if (isThere && hadTime) this.writeTeam()
    else this.setTimer('team files', MOST_WAIT_MS, () => this.soon(() => this.findTeam(isThere)))
  },

  /** Writes the copies back where there is no git that could hold the files. */
  bringTeamBack(this: Office): void {
    if (!repositoryOf(this.folder)) this.writeTeam()
  },

  /** Writes the copies of what is gone, and tells the person. Settings that are there again are newer. */
  writeTeam(this: Office): void {
    const kept = this.keptTeam()
    if (!kept) return
    for (const [path, text] of kept) {
      const file = join(this.folder, path)
      if (!existsSync(file)) writeText(file, text)
    }
    const text = "Your team's files were gone from the project's folder. I had kept them and wrote them back."
    this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
    this.writeLists()
  },

  /** For what changes the team. Fails while git has its files elsewhere. */
  needTeamFiles(this: Office): void {
    this.bringTeamBack()
    if (this.isTeamElsewhere()) throw new Error(TEAM_ELSEWHERE)
  },

  /** The person may begin a new team: what the copy has, which is renewed then, stays among the backups. */
  leaveTeam(this: Office): void {
    this.bringTeamBack()
    const backup = `${DATA_FOLDER}/${BACKUPS}/${timeInName()}`
    for (const [path, text] of this.keptTeam() ?? []) {
      writeText(join(this.folder, path.replace(DATA_FOLDER, backup)), text)
    }
  },
}

const TEAM_ELSEWHERE =
  "Your team's files aren't in this folder now. Go back to the branch that has them, or choose Reload team in the Advanced view to begin a new one."
