/*
 * Checks when a folder counts as holding another project's work, given the state and board copy
 * kept outside it. Cards outweigh the remote: sharing just `first` is enough despite a foreign
 * remote, and a board with only unknown cards is foreign despite the right one.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import { holdsOthersWork, workKept } from './whoseWork'

test.each([
  ['a clone without a board', undefined, 'git@git.example.com:agency/bakery.git', false],
  ['one from the server that it has moved to', undefined, 'https://other.example/ann/Bakery', false],
  ['a clone of another repository', undefined, 'git@git.example.com:agency/florist.git', true],
  ['an older state', ['first'], 'git@git.example.com:agency/florist.git', false],
  ["another project's board", ['theirs'], 'git@git.example.com:agency/bakery.git', true],
  ['nothing that tells', [], undefined, false],
])('%s', async (_, cards, remote, isOthers) => {
  const root = await temporaryFolder()
  const write = (file: string, text: string): void => writeFileSync(join(root, file), text)
  const board = (ids: readonly string[]): string => JSON.stringify({ cards: ids.map(id => ({ id })) })
  for (const folder of ['site/.halvo', 'site/.git/objects'])
    mkdirSync(join(root, folder), { recursive: true })
  // The place has no user, scheme or `.git` ending, so the remote's address can't match it as
  // plain text.
  write('state.json', JSON.stringify({ cameFrom: { places: ['git.example.com/agency/bakery'] } }))
  write('state.board.json', board(['first', 'second']))
  // Undefined leaves the board file out, whereas an empty list writes a board without cards.
  if (cards) write('site/.halvo/board.json', board(cards))
  write('site/.git/HEAD', 'ref: refs/heads/main\n')
  write('site/.git/config', remote ? `[remote "origin"]\n\turl = ${remote}\n` : '')
  expect(holdsOthersWork(join(root, 'site'), workKept(join(root, 'state.json')))).toBe(isOthers)
})
