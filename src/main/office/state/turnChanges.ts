/**
 * What a turn itself changed, from the copies that are kept for undoing it. Git only knows what is there since the last
 * commit, and the owner of a business makes none.
 */
import { isAbsolute, resolve } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import type { FileVersions } from '../../../shared/channels/branches'
import type { FileChange } from '../../../shared/channels/git'
import { pathsOf, type TurnChanges } from '../../../shared/chat/work'
import { changedLines } from '../../../shared/documents/hunks'
import { pathWithin } from '../../files/isWithin'
import { modifiedText, originalText, textIn } from '../../files/project/checkpoints'
import { gitFileVersions } from '../../git/fileDiff'
import { pathFromRoot } from '../../git/repository'
import type { Office } from '../office'

type Sides = { readonly original: string; readonly modified: string }

export const turnChangesMethods = {
  /** The files that a turn changed in the project's folder, or of the person's elsewhere, and how many lines of each. */
  turnFiles(this: Office, turnId: string): readonly FileChange[] {
    const turn = this.state.turns.find(({ id }) => id === turnId)
    if (!turn) return []
    return unique(pathsOf(turn)).flatMap(path => {
      const shown = pathWithin(this.folder, path) ?? (this.isOwnersFile(path) ? path : undefined)
      if (shown === undefined) return []
      const isNew = turn.files.some(file => file.path === path && !file.existed)
      const sides = this.turnSides(turn, path)
      const lines = sides ? changedLines(sides.original, sides.modified) : { insertions: 0, deletions: 0 }
      return { path: shown, status: isNew ? 'A' : 'M', ...lines }
    })
  },

  /** A file, as `turnFiles` names it, as a turn found it and as the turn left it. */
  async turnVersions(this: Office, turnId: string, file: string): Promise<FileVersions> {
    const turn = this.state.turns.find(({ id }) => id === turnId)
    const sides = turn && this.turnSides(turn, resolve(this.folder, file))
    if (sides) return { ...sides, binary: false }
    if (isAbsolute(file)) return { original: '', modified: '', binary: true }
    // Of what a command wrote there is no copy, nor of a text in what is none.
    return gitFileVersions(this.folder, (await pathFromRoot(this.folder)) + file, { kind: 'working' })
  },

  /** Both texts of a file that a turn edited; nothing where no copies are kept, or it is no text. */
  turnSides(this: Office, turn: TurnChanges, path: string): Sides | undefined {
    const file = turn.files.find(each => each.path === path)
    if (!file) return undefined
    const original = originalText(this.checkpointDir, turn.id, file)
    // What a turn made is kept nowhere else: it is what is there now.
    const modified = modifiedText(this.checkpointDir, turn.id, path) ?? textIn(path)
    return original === undefined || modified === undefined ? undefined : { original, modified }
  },
}
