/**
 * Files that agents speak of may be another version than the one in the project's folder: on a card's branch, or on the
 * work branch while the person has another one checked out.
 */
import { join, sep } from 'node:path'
import { messageOf } from '../../../shared/basics/messageOf'
import type { CardPreview } from '../../../shared/channels/preview'
import type { SeenFile } from '../../../shell/fileScheme'
import type { FileElsewhere } from '../../../shared/channels/files'
import { worktreesFolder } from '../../files/dataDir'
import { existingFiles } from '../../files/editorFiles'
import { pathWithin } from '../../files/isWithin'
import { changesFile, committedFile, filesOn } from '../../git/otherBranch'
import { currentBranch, hasBranch, isAncestor, pathFromRoot } from '../../git/repository'
import type { Office } from '../office'
import { landedSite, leaveLandedSite } from './landedSites'
import { startCardPreview } from './previews'

export const otherVersionsMethods = {
  /** The newest version of a file that the project's folder doesn't have; nothing when it has that. */
  async fileElsewhere(this: Office, named: string): Promise<FileElsewhere | undefined> {
    const path = await this.pathInProject(named)
    if (path === undefined) return undefined
    const isNew = !existingFiles(this.folder, [path])[0]
    const atWork = this.checkoutWith(path)
    if (atWork) return { ...atWork, path, isNew }

    const branch = await this.branchAside()
    if (!branch) return undefined
    const isThere = !isNew || (await filesOn(this.folder, branch, [path])).has(path)
    // One that the person has just deleted here isn't elsewhere for that.
    return isThere && (await changesFile(this.folder, branch, path))
      ? { path, isNew, branch, base: 'HEAD' }
      : undefined
  },

  /** For each path, whether it is a file of the project, in its folder or elsewhere. */
  async filesExist(this: Office, named: readonly string[]): Promise<readonly boolean[]> {
    const here = existingFiles(this.folder, named)
    if (here.every(Boolean)) return here
    const ways = await Promise.all(
      named.map(async (path, at) => (here[at] ? undefined : this.pathInProject(path))),
    )
    const missing = ways.filter(way => way !== undefined)
    const branch = missing.length ? await this.branchAside() : undefined
    const there = branch ? await filesOn(this.folder, branch, missing) : new Set<string>()
    return here.map((isHere, at) => {
      const way = ways[at]
      return isHere || (way !== undefined && (there.has(way) || this.checkoutWith(way) !== undefined))
    })
  },

  /**
   * A file as the work of a card has it: its path in the card's checkout, or what it held in the commit as which that has
   * landed. Nothing where the work has no version of its own.
   */
  async fileOfWork(this: Office, cardId: string, named: string): Promise<string | SeenFile | undefined> {
    const path = await this.pathInProject(named)
    if (path === undefined) return undefined
    const card = this.board.get(cardId)
    const checkout = this.state.worktrees.get(this.checkoutCardOf(card) ?? cardId)
    if (checkout) return join(checkout.path, path)
    const commit = card?.landedAs
    return commit && /^[\da-f]+$/.test(commit)
      ? { name: path, read: () => committedFile(this.folder, commit, path) }
      : undefined
  },

  /** The same for another program: the project's own file as soon as its folder has taken the work in. */
  async fileToOpen(this: Office, cardId: string, named: string): Promise<string | SeenFile> {
    const path = (await this.pathInProject(named)) ?? named
    const here = path.startsWith(sep) ? path : join(this.folder, path)
    const ofWork = await this.fileOfWork(cardId, named)
    if (ofWork === undefined || typeof ofWork === 'string') return ofWork ?? here
    const branch = await this.branchAside()
    return branch && (await changesFile(this.folder, branch, path)) ? ofWork : here
  },

  /** A card's site, live: from its checkout, or as it has landed. */
  async previewCard(this: Office, cardId: string, onChange: () => void): Promise<CardPreview> {
    const { folder, settings, projectId } = this
    const card = this.board.get(cardId)
    const checkout = card && this.state.worktrees.get(this.checkoutCardOf(card) ?? '')
    const commit = checkout ? undefined : card?.landedAs
    try {
      const isAside =
        commit && (await this.branchAside()) !== undefined && !(await isAncestor(folder, commit, 'HEAD'))
      if (!isAside) void leaveLandedSite(projectId)
      const place = isAside
        ? await landedSite(projectId, folder, commit, settings.worktreeSetup)
        : (checkout?.path ?? folder)
      return await startCardPreview(projectId, place, settings, onChange)
    } catch (error) {
      return { kind: 'dev', error: messageOf(error) }
    }
  },

  /** A path from the project's folder. One in the checkout of a card that has landed leads to the same file. */
  async pathInProject(this: Office, named: string): Promise<string | undefined> {
    const path = join(named.startsWith(sep) ? '' : this.folder, named)
    const own = pathWithin(this.folder, path)
    if (own !== undefined) return own || undefined
    const inCheckouts = pathWithin(worktreesFolder(), path)
    const isOpen = [...this.state.worktrees.values()].some(record => pathWithin(record.path, path))
    if (inCheckouts === undefined || isOpen) return undefined
    // The first two steps are the project's name and the card's.
    const fromTop = inCheckouts.split('/').slice(2).join('/')
    const below = await pathFromRoot(this.folder).catch(() => '')
    return fromTop.startsWith(below) ? fromTop.slice(below.length) || undefined : undefined
  },

  /** The card's branch on which a file was edited last. */
  checkoutWith(this: Office, path: string): Pick<FileElsewhere, 'branch' | 'base' | 'cardTitle'> | undefined {
    const places = new Map(
      Array.from(this.state.worktrees, ([id, { path: checkout, branch, base }]) => [
        join(checkout, path),
        { branch, base, cardTitle: this.titleOf(id) },
      ]),
    )
    const edits = this.state.turns.flatMap(({ undone, files }) => (undone ? [] : files))
    return places.get(edits.findLast(edited => places.has(edited.path))?.path ?? '')
  },

  /** The work branch, while the project's folder is on another one. */
  async branchAside(this: Office): Promise<string | undefined> {
    const { workBranch } = this.settings
    if (!workBranch || this.runner()) return undefined
    const isAside = (await currentBranch(this.folder)) !== workBranch
    return isAside && (await hasBranch(this.folder, workBranch)) ? workBranch : undefined
  },
}
