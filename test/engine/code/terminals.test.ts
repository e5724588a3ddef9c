/*
 * Drives real shells through the terminal functions, with the output and exit codes gathered in
 * two lists that the tests poll. Both tests use the same id, so a repeated open meets the shell
 * that is already there.
 */
import { expect, test } from 'vitest'
import {
  killTerminal,
  openTerminal,
  resizeTerminal,
  stopAllTerminals,
  writeTerminal,
} from '../../../src/main/code/terminals/terminals'
import { atEnd } from '../../kit/cleanup'
import { temporaryProject } from '../../kit/project'

const open = async () => {
  const project = await temporaryProject()
  const said: string[] = []
  const exits: number[] = []
  const events = {
    data: (_id: string, text: string) => void said.push(text),
    exit: (_id: string, code: number) => void exits.push(code),
  }
  atEnd(stopAllTerminals)
  const start = (columns = 80, rows = 24) => openTerminal('p', project.folder, columns, rows, events)
  return { start, exits, said, type: (line: string) => writeTerminal('p', `${line}\r`) }
}

test('a project has one shell, and whoever opens it later gets the end of what it printed', async () => {
  const { start, exits, said, type } = await open()
  const opened = Promise.all([start(0, 0), start(100, 30)])
  // The quotes inside the last word keep the echoed command from matching, so only real output
  // does. The 300,000 characters are more than the 262,144 that the replay keeps.
  type('stty size; head -c 300000 /dev/zero | tr "\\0" x; echo; echo la"st"')
  await opened
  resizeTerminal('p', 0, 10)
  await expect.poll(() => said.join('')).toMatch(/last\r\n/)
  expect(said.join('')).toContain('30 100')
  const { replay } = await start()
  expect([replay.length, replay.includes('last\r\n')]).toEqual([262_144, true])

  type('kill -9 $$')
  // 137 is 128 plus signal 9. The next start gets a fresh shell without the old output.
  await expect.poll(() => exits).toEqual([137])
  expect((await start()).replay.length).toBeLessThan(1000)
})

test('a shell that won’t hang up is killed, and is heard of no more', async () => {
  const { start, exits, said, type } = await open()
  await start()
  type('trap "" HUP; echo pid=$$.')
  await expect.poll(() => said.join('')).toMatch(/pid=\d+\./)
  const pid = Number(/pid=(\d+)\./.exec(said.join(''))?.[1])
  killTerminal('p')
  // Signal 0 only asks whether the process exists. It outlives the hang-up, and stopAllTerminals
  // has to wait until it is gone.
  expect(process.kill(pid, 0)).toBe(true)
  await stopAllTerminals()
  expect(() => process.kill(pid, 0)).toThrow()
  expect(exits).toEqual([])
})
