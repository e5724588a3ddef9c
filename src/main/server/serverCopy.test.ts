/*
 * Sends a document through a real client whose fetch is answered in memory by a server that
 * refuses `extra`. The first write inserts and the second updates, and each must get through on
 * its second try, without that column.
 */
import { createClient } from '@supabase/supabase-js'
import { expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { ServerCopy } from './serverCopy'
import { fromNoteRow, toNoteRow } from './syncRows'

it('writes documents also to a server with older SQL, without what it has no column for', async () => {
  const taken: string[] = []
  const answer = async (request: Request): Promise<Response> => {
    const body = await request.text()
    // An upsert of a list also names its columns in the address, an update only in its body.
    if (request.url.includes('extra') || body.includes('"extra"')) {
      const message = "Could not find the 'extra' column of 'notes' in the schema cache"
      return Response.json({ code: 'PGRST204', message }, { status: 400 })
    }
    taken.push(body)
    // This one id makes the insert count `menu` as added and the update count one row as replaced,
    // so neither reports a refusal.
    return Response.json([{ id: 'menu' }])
  }
  const client = createClient('http://127.0.0.1:9', 'key', {
    auth: { persistSession: false },
    global: { fetch: (...asked) => answer(new Request(...asked)) },
    realtime: { transport: WebSocket as never },
  })
  const row = toNoteRow('project', { ...NOTE, kind: 'document', ownerId: 'ada' }, 'me')
  expect(fromNoteRow(row, 'me')).toMatchObject({ kind: 'document', ownerId: 'ada' })
  const copy = new ServerCopy(client, 'project')
  expect(await copy.writeEach('notes', [row], new Map())).toEqual([])
  expect(await copy.writeEach('notes', [{ ...row, body: 'Stew' }], new Map([['menu', 1]]))).toEqual([])
  expect(taken).toEqual([expect.stringContaining('Soup'), expect.stringContaining('Stew')])
})

const NOTE = { id: 'menu', title: 'Menu', body: 'Soup', cardIds: [], createdAt: 1, updatedAt: 1 }
