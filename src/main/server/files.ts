/**
 * The files of shared projects. Their bytes lie in the team server's bucket or, where the server says so, in an
 * outside file service, and `team_files` has a record of each.
 */
import type { SupabaseClient } from '@supabase/supabase-js'
import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import {
  type FileDoc,
  fileTooBig,
  MAX_FILE_BYTES,
  storageFull,
  type StorageUse,
} from '../../shared/documents/files'
import { isRecord, isText } from '../../shared/basics/shapes'
import type { FileCloud } from '../documents/documentFiles'
import { replaceWhole } from '../files/replaceWhole'
import { type Connection, connect, fail } from './client'
import { fromCache, toCache } from './fileCache'
import { fetchFile, removeFile, type Sent, sendFile } from './fileTransfer'

/**
 * `backend` decides how the bytes are found: with `r2` by the file's `id` at the outside service,
 * otherwise by `storage_path` in the bucket.
 */
type FileRow = {
  readonly id: string
  readonly team_id: string
  readonly project_id: string | null
  readonly name: string
  readonly mime: string | null
  /** In bytes; it may come as text. */
  readonly size: number | string
  readonly sha256: string | null
  readonly storage_path: string
  readonly backend: string
  readonly uploaded_by: string
  readonly created_at: string
}

type Upload = Parameters<FileCloud['upload']>[0]

/** Where new uploads go, and the address of the outside file service. */
type UploadTarget = { readonly backend: string; readonly url?: string | null }

const MOST_AT_ONCE = 1000
const BUCKET = 'team-files'
const OUTSIDE = 'r2'
const GONE = "That file is gone, or isn't shared with you."
const NOT_YOURS = 'Only the person who uploaded this file or a team admin can delete it.'

/** Everything goes to the server that the person signed in to, however long it takes. */
export const fileCloud = async (): Promise<FileCloud> => {
  const server = await connect()
  // Stops here if nobody is signed in, before any file is touched. The header isn't kept, because
  // each transfer asks for the token again and gets the one that is valid by then.
  await signedIn(server.db)
  return {
    upload: file => uploadTeamFile(file, server),
    list: projectId => teamFiles(projectId, server),
    download: (fileId, target) => downloadTeamFile(fileId, target, server),
    remove: fileId => deleteTeamFile(fileId, server),
  }
}

/** Nothing for someone who isn't on the team. */
export const teamStorage = async (teamId: string, server?: Connection): Promise<StorageUse | undefined> => {
  // Callers in the middle of an upload pass their own connection, so that the quota is that of the
  // server which gets the file.
  const { db } = server ?? (await connect())
  const { data, error } = await db.rpc('team_storage', { t: teamId })
  fail(error)
  const [use]: readonly { readonly used: number | string; readonly quota: number | string }[] = data ?? []
  // Both may come as text, and `use.used + size` would then join digits: "10" and 5 would make
  // "105".
  return use && { used: Number(use.used), quota: Number(use.quota) }
}

export const teamFiles = async (projectId: string, { db }: Connection): Promise<readonly FileDoc[]> => {
  const rows: FileRow[] = []
  // One answer holds only so many.
  for (let total = 1; rows.length < total;) {
    // Each page starts after the rows already held. With 2300 files the ranges are 0 to 999, 1000
    // to 1999 and 2000 to 2999, and the last brings 300. A server that gives fewer at once only
    // causes more rounds. Ordering by `id` as well keeps files with the same time in a fixed
    // order, so none is repeated or skipped between pages.
    const { data, error, count } = await db
      .from('team_files')
      .select('*', { count: 'exact' })
      .eq('project_id', projectId)
      .order('created_at', { ascending: false })
      .order('id')
      .range(rows.length, rows.length + MOST_AT_ONCE - 1)
      .overrideTypes<FileRow[], { merge: false }>()
    fail(error)
    // Files deleted between two pages can leave fewer rows than were counted. Without this the
    // loop would ask for the same empty page again and again.
    if (!data?.length) break
    rows.push(...data)
    total = count ?? 0
  }
  return rows.length ? asFileDoc(db, rows) : []
}

/**
 * Checks size and quota before a byte is sent, then picks the place, sends, and keeps a copy for
 * later downloads. When `teamStorage` knows nothing of the team, the quota check is skipped and
 * the server has the last word.
 */
export const uploadTeamFile = async (file: Upload, server: Connection): Promise<FileDoc> => {
  const { path, name, teamId } = file
  const { size } = await stat(path)
  if (size > MAX_FILE_BYTES) throw new Error(fileTooBig(name, size))
  const use = await teamStorage(teamId, server)
  if (use && use.used + size > use.quota) throw new Error(storageFull(name, use))

  const { backend, url } = await uploadTarget(server.db)
  const id = randomUUID()
  // The outside service needs both its name and an address. In all other cases the bucket is tried
  // first.
  const row =
    backend === OUTSIDE && url
      ? await uploadOutside(url, id, file, server)
      : await uploadToBucket(id, file, server).catch((error: unknown) => {
          // Only a bucket without room leads to the outside service; other failures go to the
          // caller. The same `id` can be used again, since that refusal comes before a record is
          // inserted.
          if (error instanceof NoRoomOnServer && url) return uploadOutside(url, id, file, server)
          throw error
        })
  // `toCache` hashes the file once more and keeps nothing if it no longer matches, so a file
  // edited since the upload can't be stored under the old hash.
  if (row.sha256) await toCache(row.sha256, path)
  return oneDoc(server.db, row)
}

/** The bucket has no room left, whatever the file. */
class NoRoomOnServer extends Error {}

/**
 * Sends the bytes first and writes the record second, so a listed file has its bytes. Each failure
 * that may leave one without the other goes through `takeBack`.
 */
const uploadToBucket = async (id: string, file: Upload, server: Connection): Promise<FileRow> => {
  const { db, url, key } = server
  const { teamId, projectId, name, mime } = file
  const path = `${teamId}/${id}`
  const address = `${withoutSlash(url)}/storage/v1/object/${BUCKET}/${path}`
  const headers = { ...(await signedIn(db)), apikey: key, 'x-upsert': 'false' }
  // After a broken transfer nobody knows whether the server has the file. The tidying up isn't
  // awaited, so the person gets the error at once.
  const sent = await sendFile('POST', address, headers, file).catch((error: unknown) => {
    void takeBack(db, id, path)
    throw error
  })
  if (!sent.ok) throw refusal(name, sent)
  // Size and hash were taken from the bytes as they went out, so the record describes what was
  // sent, not what lies on the disk by now.
  const { size, sha256 } = sent
  const { data, error } = await db
    .from('team_files')
    .insert({ id, team_id: teamId, project_id: projectId, name, mime, size, sha256, storage_path: path })
    .select()
    .single<FileRow>()
  if (data) return data
  // The insert may have been refused, or gone through with its answer lost. Both are undone before
  // the error is told.
  await takeBack(db, id, path)
  fail(error && isStorageFull(error.message) ? new Error(storageFull(name)) : error)
  throw new Error(GONE)
}

const refusal = (name: string, { size, status, text, statusText }: Sent): Error => {
  // Either the status or the words in the body are enough. This comes first, so a file that is too
  // large isn't sent on to the outside service.
  if (status === 413 || /maximum allowed size|too large/i.test(text)) return new Error(fileTooBig(name, size))
  // The class matters more than the text: `uploadTeamFile` recognises it and tries the outside
  // service.
  if (status === 402) return new NoRoomOnServer(`Couldn't upload "${name}": the team server is out of room.`)
  return new Error(`Couldn't upload "${name}": ${messageOf(text, statusText)}`)
}

/** Leaves no bytes without a record, nor a record without bytes: an answer that was lost may have been a yes. */
const takeBack = async (db: SupabaseClient, id: string, path: string): Promise<void> => {
  // The record goes first, and the bytes only if that worked; otherwise a record could point at
  // nothing. Deleting a record that was never written is no error, so the bytes are removed then
  // too.
  const { error } = await db.from('team_files').delete().eq('id', id)
  if (!error) await db.storage.from(BUCKET).remove([path])
}

/** The service writes the record itself. */
const uploadOutside = async (
  address: string,
  id: string,
  file: Upload,
  { db }: Connection,
): Promise<FileRow> => {
  const { teamId, projectId, name } = file
  // Escapes what would break the address: a file called `a&b.txt` is sent as `a%26b.txt`.
  const facts = new URLSearchParams({ name, project: projectId })
  const place = `${withoutSlash(address)}/v1/files/${teamId}/${id}?${facts.toString()}`
  const { ok, status, text, statusText, size } = await sendFile('PUT', place, await signedIn(db), file)
  // The body of a yes has to be the new row as JSON; it is used as a `FileRow` from here on.
  if (ok) return JSON.parse(text) as FileRow
  const message = messageOf(text, statusText)
  // Asked before the status, so that a full team storage isn't reported as a file that is too big,
  // even if it comes with 413.
  if (isStorageFull(message)) throw new Error(storageFull(name))
  if (status === 413) throw new Error(fileTooBig(name, size))
  throw new Error(`Couldn't upload "${name}": ${message}`)
}

/** What was fetched before isn't fetched again. */
export const downloadTeamFile = async (
  fileId: string,
  target: string,
  server: Connection,
): Promise<FileDoc> => {
  const { db, url, key } = server
  // Read even when a copy is at hand: the cache serves all teams, and this is where the server
  // says whether the person may see the file.
  const row = await fileRow(db, fileId)
  const { name, sha256, backend, storage_path: path } = row
  if (sha256 && (await fromCache(sha256, target))) return oneDoc(db, row)

  const headers = await signedIn(db)
  const isOutside = backend === OUTSIDE
  const address = isOutside
    ? `${await outsideService(db, name)}/v1/files/${fileId}`
    : `${withoutSlash(url)}/storage/v1/object/authenticated/${BUCKET}/${path}`
  await replaceWhole(target, async part => {
    // The key belongs to the team server, so the outside service gets only the person's token.
    const got = await fetchFile(address, isOutside ? headers : { ...headers, apikey: key }, part)
    // `fetchFile` gives no hash when the server refused or sent no body; the status then tells
    // why.
    if (got.sha256 === undefined) throw new Error(`Couldn't download "${name}" (${got.status}).`)
    if (got.sha256 !== sha256) throw new Error(`"${name}" didn't download intact. Try again.`)
  })
  // The person has the file in any case.
  if (!isOutside) void Promise.resolve(db.rpc('count_file_download', { file_id: fileId }))
  if (sha256) await toCache(sha256, target)
  return oneDoc(db, row)
}

export const deleteTeamFile = async (fileId: string, { db }: Connection): Promise<void> => {
  const row = await fileRow(db, fileId)
  const { name, backend, storage_path: path } = row
  // Asked before anything is removed, because the bucket's bytes go before the record does.
  if (!(await oneDoc(db, row)).canDelete) throw new Error(NOT_YOURS)
  if (backend === OUTSIDE) {
    const address = `${await outsideService(db, name)}/v1/files/${fileId}`
    const { ok, status, text } = await removeFile(address, await signedIn(db))
    // The service that wrote the record is left to deal with it, so `team_files` isn't touched
    // here.
    if (ok) return
    throw new Error(messageOf(text, `Couldn't delete "${name}" (${status}).`))
  }
  // If the bytes can't be removed, this throws and the record stays, so the file is still listed
  // and can be deleted again later.
  fail((await db.storage.from(BUCKET).remove([path])).error)
  const { data, error } = await db.from('team_files').delete().eq('id', fileId).select('id')
  fail(error)
  // A delete that matches no row the person may delete comes back empty, without an error.
  if (!data?.length) throw new Error(NOT_YOURS)
}

/** The files as the person may see and use them. */
const asFileDoc = async (db: SupabaseClient, rows: readonly FileRow[]): Promise<readonly FileDoc[]> => {
  const { session } = (await db.auth.getSession()).data
  const me = session?.user.id ?? ''
  const teams = [...new Set(rows.map(row => row.team_id))]
  const people = [...new Set(rows.map(row => row.uploaded_by))]
  // What can't be read is left out.
  const [memberships, profiles] = await Promise.all([
    db.from('team_members').select('team_id, role').eq('user_id', me).in('team_id', teams),
    db.from('profiles').select('id, display_name').in('id', people),
  ])
  // The teams that the person runs. If the memberships couldn't be read this is empty, and
  // `canDelete` holds only for their own uploads.
  const managed = new Set(
    (memberships.data ?? []).flatMap(({ team_id: team, role }) =>
      ['owner', 'admin'].includes(role) ? [team] : [],
    ),
  )
  const names = new Map((profiles.data ?? []).map(({ id, display_name: name }) => [id, name]))
  // One document for each row, in the same order, which `teamFiles` and `oneDoc` rely on. An
  // uploader without a known name gets no `uploaderName` at all.
  return rows.map(row => ({
    kind: 'file',
    id: row.id,
    name: row.name,
    mime: row.mime ?? '',
    size: Number(row.size),
    sha256: row.sha256 ?? '',
    createdAt: Date.parse(row.created_at),
    uploadedBy: row.uploaded_by,
    ...(names.get(row.uploaded_by) && { uploaderName: names.get(row.uploaded_by) }),
    where: 'team',
    canDelete: row.uploaded_by === me || managed.has(row.team_id),
  }))
}

const oneDoc = async (db: SupabaseClient, row: FileRow): Promise<FileDoc> => {
  const [doc] = await asFileDoc(db, [row])
  if (!doc) throw new Error(GONE)
  return doc
}

const fileRow = async (db: SupabaseClient, fileId: string): Promise<FileRow> => {
  // `maybeSingle` gives null for no row instead of an error, so a missing file gets its own
  // message.
  const { data, error } = await db.from('team_files').select().eq('id', fileId).maybeSingle<FileRow>()
  fail(error)
  if (!data) throw new Error(GONE)
  return data
}

const uploadTarget = async (db: SupabaseClient): Promise<UploadTarget> => {
  const { data, error } = await db.rpc('file_upload_target')
  fail(error)
  // Without an answer uploads go to the bucket. The name counts only in that it isn't `OUTSIDE`.
  return data ?? { backend: 'supabase' }
}

const outsideService = async (db: SupabaseClient, name: string): Promise<string> => {
  // Only the address counts here, not `backend`: files already outside can still be reached after
  // new uploads have moved to the bucket, as long as the server gives an address.
  const { url } = await uploadTarget(db)
  if (!url) throw new Error(`"${name}" is on a file server this app can't reach right now.`)
  return withoutSlash(url)
}

const signedIn = async (db: SupabaseClient): Promise<{ readonly authorization: string }> => {
  const { data, error } = await db.auth.getSession()
  fail(error) // One that is too old can't be renewed without a network.
  const { session } = data
  if (!session) throw new Error('Sign in to share files with your team.')
  return { authorization: `Bearer ${session.access_token}` }
}

/** The message in a refusal, which may be JSON or plain text. */
const messageOf = (body: string, otherwise: string): string => {
  try {
    const answer: unknown = JSON.parse(body)
    // JSON without a usable message, such as `{}` or one with an empty `message`, gives
    // `otherwise`, not the raw JSON.
    return (isRecord(answer) && isText(answer.message) && answer.message) || otherwise
  } catch {
    return body || otherwise
  }
}

/**
 * Looks for the code anywhere in the text, since it may be wrapped in a longer message.
 */
const isStorageFull = (message: string): boolean => message.includes('team_storage_full')

/**
 * Takes off a single slash at the end, so that the paths added after it, which begin with one,
 * don't get two.
 */
const withoutSlash = (address: string): string => address.replace(/\/$/, '')
