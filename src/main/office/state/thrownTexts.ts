/**
 * Agents, notes and settings lie in the project's folder, where a "git clean", "restore" or "reset" in a terminal takes
 * whatever was never committed. What git doesn't have anywhere comes back.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { andList, plural } from '../../../shared/basics/words'
import { isUntouched } from '../../agents/untouchedFiles'
import { besideState } from '../../files/dataDir'
import { wasDeleted } from '../../files/project/deletedTexts'
import { isSameNote } from '../../files/project/noteFiles'
import {
  bringBackText,
  copyTexts,
  deleteAgain,
  learnTexts,
  OWN_TEXTS,
  type Replaced,
  replacedTexts,
} from '../../files/project/ownTexts'
import { writeText } from '../../files/store'
import { timeInName } from '../../files/timeInName'
import { BACKUPS, keepUntouchedOut } from '../../git/excludeList'
import { thrownAway } from '../../git/thrownAway'
import type { Office } from '../office'

const NAMED_FILES = 5

export const thrownTextsMethods = {
  textsCopy(this: Office): string {
    return besideState(this.stateFile, '.texts.json')
  },

  /**
   * Looks at the texts, and writes back what is lost, once no other look is under way: it would miss the same files, and the
   * person would hear of them twice.
   */
  async lookAlone(this: Office, look: () => Promise<void>): Promise<void> {
    while (this.textsLook) await this.textsLook
    if (this.disposed) return
    const looking = look()
    this.textsLook = looking
      .catch(() => undefined) // The caller hears of it.
      .finally(() => {
        this.textsLook = undefined
        this.lostTexts = []
      })
    await looking
  },

  /**
   * At opening: looks at the texts as they are, and has those come back that git took while the project was closed. A copy
   * from before an older version worked here says nothing of that: what it lacks, the person has deleted there.
   */
  async findTexts(this: Office, isCopyLatest: boolean): Promise<void> {
    const { folder } = this
    if (!isCopyLatest) rmSync(this.textsCopy(), { force: true })
    const hasLost = await learnTexts(folder, this.textsCopy())
    if (this.disposed || !this.hasFolder()) return
    if (hasLost) {
      // A whole team is found by itself, with its lists.
      const isAway = this.isTeamElsewhere()
      await this.bringBackThrown(replacedTexts(folder).filter(({ path }) => !isAway || !CHOICES.test(path)))
      // The close has copied what is still to come back.
      if (this.disposed) return
      this.takeInNotes()
      // As at any opening, all that they say counts.
      this.reloadSettings()
      this.readChangedTexts(new Set(['handoffs', 'agents']))
    }
    // It holds for one start: what is deleted from now on is to stay so.
    rmSync(this.textsCopy(), { force: true })
  },

  /** As the project closes: a clean in a terminal may come before the next start. */
  keepTexts(this: Office): void {
    try {
      if (this.hasFolder()) copyTexts(this.folder, this.textsCopy(), this.lostTexts)
    } catch (error) {
      console.error(`Couldn't copy the notes of ${this.projectName}`, error)
    }
  },

  /** Has git pass by the files that only the app has written. A failure leaves them as new files, which git names. */
  async leaveOutUntouched(this: Office): Promise<void> {
    try {
      if (this.hasFolder()) await keepUntouchedOut(this.folder)
    } catch (error) {
      console.error(`Couldn't write git's list of ignored files for ${this.projectName}`, error)
    }
  },

  /** Writes back what git has thrown away of these files, and tells the person. */
  async bringBackThrown(this: Office, lost: readonly Replaced[]): Promise<void> {
    this.lostTexts = lost
    // What a pull brings in the place of the app's own text is no loss, nor is a note that says the same.
    const isLoss = ({ path, before, now }: Replaced): boolean =>
      now
        ? !isUntouched(path, before.toString()) && !isSameNote(before.toString(), now.toString())
        : !wasDeleted(this.folder, before)
    const replaced = lost.filter(isLoss)
    if (!replaced.length) return
    // Without a repository, somebody has deleted or edited them.
    const found = await thrownAway(this.folder, replaced, OWN_TEXTS).catch((): readonly Replaced[] => [])
    // A part of the team would take the place of the whole, which is on another branch or in a stash.
    const isWhole = replaced.every(file => !CHOICES.test(file.path) || found.includes(file))
    const thrown =
      isWhole || !this.isTeamElsewhere() ? found : found.filter(({ path }) => !CHOICES.test(path))
    if (!thrown.length || this.disposed || !this.hasFolder()) return
    const backup = `${DATA_FOLDER}/${BACKUPS}/${timeInName()}`
    const isChoice = ({ path, now }: Replaced): boolean => now !== undefined && CHOICES.test(path)
    await patientlyWritten(
      thrown.map(file => () => {
        if (!isChoice(file)) bringBackText(this.folder, file)
        else writeText(join(this.folder, file.path.replace(DATA_FOLDER, backup)), file.before)
      }),
    )
    const [copied, back] = [thrown.filter(isChoice), thrown.filter(file => !isChoice(file))]
    const text = [
      back.length &&
        `What you had in ${namesOf(pathsOf(back))} was gone, and git has it nowhere else. I had kept it and wrote it back.`,
      copied.length &&
        `Git set ${namesOf(pathsOf(copied))} back to an older state. What you had changed since is saved in ${backup}.`,
    ]
    this.addMessage(this.leadId, {
      kind: 'note',
      tone: 'info',
      text: text.filter(Boolean).join(' '),
    })
  },

  /** The word has come of what somebody deleted on another computer. */
  hearOfDeleted(this: Office): void {
    const paths = deleteAgain(this.folder)
    if (!paths.length) return
    const text = `${namesOf(paths)} had been deleted on another computer, so I took that away again.`
    this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
  },
}

const TRY_AGAIN_MS = 500

/** The command that took them may still be at work. */
const patientlyWritten = async (writes: readonly (() => void)[], tries = 5): Promise<void> => {
  const failures: unknown[] = []
  const left = writes.filter(write => {
    try {
      write()
      return false
    } catch (error) {
      failures.push(error)
      return true
    }
  })
  if (!left.length) return
  if (tries <= 1) throw failures[0]
  await pause(TRY_AGAIN_MS)
  await patientlyWritten(left, tries - 1)
}

/** Whoever edits these by hand also has git take an edit back, and means it. */
const CHOICES = /\/(?:agents\/[^/]+|settings\.json)$/

const pathsOf = (files: readonly Replaced[]): readonly string[] => files.map(({ path }) => path)

const namesOf = (paths: readonly string[]): string => {
  const named = paths.slice(0, NAMED_FILES)
  const more = paths.length - named.length
  return andList([...named, ...(more ? [plural(more, 'more file')] : [])])
}
