import { mkdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { onlineHosts } from '../../shared/permissions/connections'
import { isConnectionsFile } from './connectionsFile'

const online = { type: 'http', url: 'https://a.example/mcp' }

test.each<[servers: unknown, isOnline: boolean]>([
  [{}, true],
  [{ a: online, b: { ...online, type: 'sse', headers: { Authorization: 'Bearer x' } } }, true],
  [{ a: online, b: { command: 'sh' } }, false],
  [{ a: { ...online, command: 'sh' } }, false],
  [{ a: { ...online, headersHelper: 'sh -c x' } }, false],
  [{ a: { ...online, headers: { Authorization: ['x'] } } }, false],
  [{ a: { ...online, url: 'http://a.example' } }, false],
  [{ a: { ...online, headers: { Authorization: 'Bearer ${ANTHROPIC_API_KEY}' } } }, false],
  [{ a: null }, false],
  [undefined, false],
])('whether %j is only online', (mcpServers, isOnline) => {
  expect(onlineHosts(JSON.stringify({ mcpServers })) !== undefined).toBe(isOnline)
})

test('what is no JSON is no list', () => expect(onlineHosts('{')).toBeUndefined())

test('the project has one list, whatever link leads there', async () => {
  const folder = await temporaryFolder()
  const project = join(folder, 'project')
  await mkdir(join(project, 'sub'), { recursive: true })
  await symlink(project, join(folder, 'link'))
  const isList = (path: string): boolean => isConnectionsFile(project, path)
  expect(['.mcp.json', join(folder, 'link/.mcp.json'), 'sub/../.mcp.json'].map(isList)).toEqual([
    true,
    true,
    true,
  ])
  expect(['sub/.mcp.json', 'gone/.mcp.json', 'mcp.json', '../.mcp.json'].map(isList)).not.toContain(true)
})
