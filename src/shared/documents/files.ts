/** Files in Documents: their records, and what people read about sizes and room. */
import type { Timestamp } from '../basics/timestamp'

/** One file, kept in the project's folder or, while the project is shared, by the team server. */
export type FileDoc = {
  readonly kind: 'file'
  readonly id: string
  readonly name: string
  readonly mime: string
  /** In bytes. */
  readonly size: number
  readonly sha256: string
  readonly createdAt: Timestamp
  /** "me", or a team member's user id. */
  readonly uploadedBy: string
  readonly uploaderName?: string
  /** "here" is a file that the project kept before it was shared. The team doesn't have it. */
  readonly where: 'project' | 'team' | 'here'
  readonly canDelete: boolean
}

export type FileListing = {
  readonly files: readonly FileDoc[]
  /** Why the team's aren't among them. */
  readonly problem?: string
}

/** How much of its room a team's files take, in bytes. */
export type StorageUse = { readonly used: number; readonly quota: number }

const MB = 1024 ** 2
const GB = 1024 ** 3

/** The largest file that Documents takes, in bytes: as much as the store for team files. */
export const MAX_FILE_BYTES = 50 * MB

/** A size in megabytes, never understated. */
export const megabytes = (bytes: number): string => `${Math.ceil((bytes * 10) / MB) / 10} MB`

export const fileTooBig = (name: string, size: number): string =>
  `"${name}" is ${megabytes(size)}. Files can be up to ${megabytes(MAX_FILE_BYTES)}.`

/** A size in gigabytes from one up, else in megabytes. */
export const storageSize = (bytes: number): string =>
  bytes >= GB ? `${Math.round((bytes * 10) / GB) / 10} GB` : megabytes(bytes)

export const storageUsed = ({ used, quota }: StorageUse): string =>
  `${storageSize(used)} of ${storageSize(quota)} used`

export const storageFull = (name: string, use?: StorageUse): string => {
  const figures = use ? ` (${storageUsed(use)})` : ''
  return `There's no room for "${name}": your team's files are at their limit${figures}. Delete files you don't need to make room.`
}
