/*
 * Drives the file store of a project's documents against real temporary folders, with only the
 * shell's calls for opening and showing files mocked. Each test gets its own project from
 * openPlace, uploads out of that project's folder, and judges the outcome by listings, previews or
 * the disk itself. An unshared project is given a cloud that throws, so a step that reached for
 * the team would fail its test. Foreign, damaged and conflicting indexes are written straight over
 * index.json between calls, so that the next call meets them.
 */
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, statSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { MAX_FILE_BYTES } from '../../shared/documents/files'
import { showInFolder } from '../../shell/open'
import { deleteFile, downloadFile, listFiles, openFile, previewFile, uploadFile } from './documentFiles'

// Vitest lifts this above the imports, so the code under test gets the mocks too. The mocked
// openDocument has to return a promise, since openFile chains on it.
vi.mock('../../shell/open', () => ({
  markAsDownloaded: vi.fn(),
  showInFolder: vi.fn(),
  openDocument: vi.fn(async () => undefined),
}))

/**
 * The return type never lets it pass as the cloud itself and also as one of the cloud's methods.
 */
const noCloud = (): never => {
  throw new Error('The project is not shared.')
}

/**
 * The names come back sorted, so tests don't depend on which upload ended first.
 */
const openPlace = async () => {
  const project = await temporaryProject({
    git: false,
    files: { 'a.PNG': 'A picture', 'run.sh': 'ls', large: '' },
  })
  const upload = (name: string) => uploadFile(project, join(project.folder, name), noCloud, () => undefined)
  const names = async () => (await listFiles(project, noCloud)).files.map(({ name }) => name).toSorted()
  return { project, upload, names }
}

test('files are kept, looked at, never run, and deleted', async () => {
  const { project, upload, names } = await openPlace()
  // This stretches the empty file to exactly the limit, which must still be accepted.
  truncateSync(join(project.folder, 'large'), MAX_FILE_BYTES)
  const [picture, script] = await Promise.all([upload('a.PNG'), upload('run.sh'), upload('large')])
  expect(picture).toMatchObject({
    mime: 'image/png',
    sha256: createHash('sha256').update('A picture').digest('hex'),
  })
  // One byte more is refused, and the message has to say 50.1 MB, as "50 MB" would contradict
  // itself.
  truncateSync(join(project.folder, 'large'), MAX_FILE_BYTES + 1)
  await expect(upload('large')).rejects.toThrow('"large" is 50.1 MB. Files can be up to 50 MB.')
  await expect(upload('.halvo')).rejects.toThrow(`".halvo" isn't a file.`)

  expect(String(await previewFile(project, picture.id, noCloud))).toBe('A picture')
  await expect(previewFile(project, script.id, noCloud)).rejects.toThrow('No preview for this kind of file.')
  expect([await openFile(project, picture.id, noCloud), await openFile(project, script.id, noCloud)]).toEqual(
    ['opened', 'shown'],
  )
  // The mask drops the file type and leaves the permissions: everyone may read the copy that is
  // shown, and nobody may write or run it.
  expect(statSync(vi.mocked(showInFolder).mock.calls[0]?.[0] ?? '').mode & 0o777).toBe(0o444)

  await deleteFile(project, script.id, noCloud)
  expect(await names()).toEqual(['a.PNG', 'large'])
  await expect(downloadFile(project, script.id, join(project.folder, 'copy'), noCloud)).rejects.toThrow(
    'That file is gone.',
  )
})

test("an index from elsewhere can't lead out of the folder, and a damaged one is kept", async () => {
  const { project, upload, names } = await openPlace()
  const file = await upload('a.PNG')
  // A proper UUID and a complete record, so only the link below can disqualify it.
  const linked = { ...file, id: randomUUID() }
  mkdirSync(join(project.folder, '.halvo/files', linked.id))
  symlinkSync(join(project.folder, 'run.sh'), join(project.folder, '.halvo/files', linked.id, 'a.PNG'))
  await project.write({
    '.halvo/files/index.json': JSON.stringify([{ ...file, id: '../..', name: 'run.sh' }, linked, null]),
  })
  expect(await names()).toEqual([])
  // The record with this id was dropped on reading, so the call fails before any path is built
  // from it.
  await expect(deleteFile(project, '../..', noCloud)).rejects.toThrow('That file is gone.')

  // A conflict that was cut off can't be read as a list, so the next upload has to set this text
  // aside and not write over it.
  await project.write({ '.halvo/files/index.json': '[\n<<<<<<< HEAD' })
  await upload('run.sh')
  expect(readdirSync(join(project.folder, '.halvo/files')).join()).toContain('index.json.damaged-')
})

test('a file isn’t put where the project’s folder was before it was moved', async () => {
  const { project } = await openPlace()
  const moved = join((await temporaryProject({ git: false })).folder, 'moved')
  renameSync(project.folder, moved)
  const path = join(moved, 'a.PNG')
  await expect(uploadFile(project, path, noCloud, () => undefined)).rejects.toThrow('folder is gone')
  // Making the file's folder recursively would have brought the old project folder back.
  expect(existsSync(project.folder)).toBe(false)
})

test('the files of both sides of a merge conflict are there, and stay when another comes', async () => {
  const { project, upload, names } = await openPlace()
  const [old, mine, theirs] = [await upload('large'), await upload('a.PNG'), await upload('run.sh')]
  const [first, second] = [mine, theirs].map(file => `${JSON.stringify(file)},\n`)
  // The shared record stands after the marks and so belongs to both sides, yet it must be listed
  // once. Each side's line ends in a comma, which makes either side a valid list by itself.
  const conflict = `[\n<<<<<<< HEAD\n${first}=======\n${second}>>>>>>> theirs\n${JSON.stringify(old)}\n]\n`
  await project.write({ '.halvo/files/index.json': conflict })
  expect(await names()).toEqual(['a.PNG', 'large', 'run.sh'])
  // A second upload of the same name gets an id of its own, so "large" is listed twice from here
  // on.
  await upload('large')
  expect(await names()).toEqual(['a.PNG', 'large', 'large', 'run.sh'])
})

test('files that a project kept before it was shared stay in sight', async () => {
  const { project, upload } = await openPlace()
  const picture = await upload('a.PNG')
  const shared = { ...project, share: { teamId: 'team', remoteId: 'remote', teamName: 'Team' } }
  const [list, remove] = [vi.fn(async () => [{ ...picture, id: 'theirs' }]), vi.fn(async () => undefined)]
  // Upload and download throw, which proves that the project's own file is previewed from its
  // folder.
  const cloud = async () => ({ list, remove, upload: noCloud, download: noCloud })
  expect((await listFiles(shared, cloud)).files.map(({ id }) => id)).toEqual(['theirs', picture.id])
  const away = async () => expect.unreachable('Out of reach.')
  expect(await listFiles(shared, away)).toMatchObject({
    files: [{ id: picture.id }],
    problem: expect.stringContaining('Out of reach.'),
  })
  expect(String(await previewFile(shared, picture.id, cloud))).toBe('A picture')
  await deleteFile(shared, 'theirs', cloud)
  await deleteFile(shared, picture.id, cloud)
  // Only the team's file was passed on to the service; the project's own was removed from its
  // folder and index.
  expect([remove.mock.calls, (await listFiles(project, noCloud)).files.length]).toEqual([[['theirs']], 0])
})
