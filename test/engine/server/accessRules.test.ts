/** Who may do what on the team server: each line is tried by everybody, with the client that the app uses. */
import type { SupabaseClient } from '@supabase/supabase-js'
import { randomUUID } from 'node:crypto'
import { beforeAll, expect, it } from 'vitest'
import {
  anyone,
  done,
  newPerson,
  newTeam,
  type Person,
  type TeamServer,
  teamServer,
} from '../../kit/teamServer'

type Answer = { readonly data?: unknown; readonly error: unknown }
type Try = (db: SupabaseClient, me: string) => PromiseLike<Answer>

/** The member has a direct channel with the owner, and drives one of the owner's agents. */
const people: Record<'nobody' | 'stranger' | 'member' | 'admin' | 'owner', Person> = Object.create(null)
/**
 * Filled in by `beforeAll`, which runs after the table of rows has been built. So no row may read
 * an id while it is being built; it has to do so inside a function that runs with the try. An id
 * read too early would be undefined.
 */
const ids: Record<
  | 'team'
  | 'otherTeam'
  | 'project'
  | 'backup'
  | 'everyone'
  | 'direct'
  | 'grant'
  | 'revoked'
  | 'expired'
  | 'input',
  string
> = Object.create(null)
let server: TeamServer

const at = '2026-01-02T03:04:05.678Z'
const NOBODY = ''
/**
 * The names stand in the order in which `beforeAll` fills `people`, because the test joins those
 * who succeeded in that order and compares the text. 'owner admin' would fail where 'admin owner'
 * passes.
 */
const SIGNED_IN = 'stranger member admin owner'
const TEAM = 'member admin owner'
const MANAGERS = 'admin owner'
const PAIR = 'member owner'

/**
 * `row` is a function so that ids are read when the try runs. `select()` asks for the new row
 * back, which under row level security needs the right to read it too, so the try succeeds for
 * those who may both write the row and see it.
 */
const insert =
  (table: string, row: (me: string) => object): Try =>
  (db, me) =>
    db.from(table).insert(row(me)).select()

/** The owner's new row of that table, for one try. */
const made = async (table: string, row: object): Promise<{ readonly id: string }> =>
  done(await people.owner.db.from(table).insert(row).select().single())

/**
 * The path is the team's id, a slash and the file's own id, which is why the id is made here and
 * not left to the database. `more` comes last and replaces single values, so a try can send a path
 * that doesn't fit the id.
 */
const newFile = (more: object = {}): object => {
  const id = randomUUID()
  const path = `${ids.team}/${id}`
  return { id, team_id: ids.team, name: 'a.txt', size: 5, storage_path: path, ...more }
}
const newAgent = (me: string): object => ({ team_id: ids.team, name: 'Mia', created_by: me, updated_by: me })
/**
 * The grant ends a minute after this is called, so the time has to be worked out for each call.
 * `granted_by` is left out unless a try puts it in `more`, which can replace the project as well.
 */
const grantTo = (granted_to: string, more: object = {}): object => ({
  project_id: ids.project,
  granted_to,
  expires_at: new Date(Date.now() + 60_000).toISOString(),
  ...more,
})
const upload = (db: SupabaseClient, path: string, bytes: string | Buffer = 'bytes') =>
  db.storage.from('team-files').upload(path, bytes)

const enter =
  (room: () => string): Try =>
  async db => {
    // `private` has the server check the access rules for the room when somebody joins. A public
    // channel isn't held to them, and the rows about rooms would prove nothing.
    const channel = db.channel(room(), { config: { private: true } })
    // The callback may run several times, but a promise settles once, so the first status decides.
    // The closing that follows from removing the channel below changes nothing any more.
    const error = await new Promise<unknown>(resolve =>
      channel.subscribe((status, failure) => {
        // A failure may come without an error object, as with a timeout; the status text then
        // takes its place. Either one counts as refused, and null as let in.
        if (status === 'SUBSCRIBED') resolve(null)
        else resolve(failure ?? status)
      }),
    )
    await db.removeChannel(channel)
    return { error }
  }

const RECORDS = {
  cards: { title: 'Bake', column_name: 'todo', created_at: at, updated_at: at, note_ids: ['n'], extra: {} },
  notes: { title: 'Bread', body: 'Rye', card_ids: ['c'], updated_at: at },
  sprints: { data: { name: 'First' }, updated_at: at },
}

/**
 * Makes seven rows for each of the three tables, 21 in all, so that cards, notes and sprints are
 * held to the same rules. The order counts: the reads find the record 'one' that the writes before
 * them left, and a read that finds nothing counts as refused.
 */
const recordRows = Object.entries(RECORDS).flatMap(([table, record]): [string, string, Try][] => {
  // An upsert, because those who try share the id 'one': in a shared project the member inserts
  // it, and the admin and the owner then write over it. So the rules for inserting and for
  // changing are both tried.
  const put =
    (project: () => string, by?: () => string): Try =>
    (db, me) =>
      db
        .from(table)
        .upsert({ ...record, project_id: project(), id: 'one', updated_by: by ? by() : me })
        .select()
  return [
    [`writes ${table} of a shared project`, TEAM, put(() => ids.project)],
    [`writes ${table} of the owner's own project`, 'owner', put(() => ids.backup)],
    [
      `writes ${table} as somebody else`,
      NOBODY,
      put(
        () => ids.project,
        () => randomUUID(),
      ),
    ],
    [`reads ${table} of a shared project`, TEAM, db => db.from(table).select().eq('project_id', ids.project)],
    [
      `reads ${table} of the owner's own project`,
      'owner',
      db => db.from(table).select().eq('project_id', ids.backup),
    ],
    [
      `moves ${table} to another project`,
      NOBODY,
      db =>
        db.from(table).update({ project_id: ids.backup, id: 'two' }).eq('project_id', ids.project).select(),
    ],
    [
      `deletes ${table} of a shared project`,
      TEAM,
      async db => {
        // The owner puts the record back ahead of each try. Otherwise the member would delete it,
        // and the admin, who may do so as well, would find nothing and count as refused.
        await people.owner.db.from(table).upsert({ ...record, project_id: ids.project, id: 'gone' })
        return db.from(table).delete().eq('project_id', ids.project).eq('id', 'gone').select()
      },
    ],
  ]
})

/** It gives the cards that others have. */
const beginRun =
  (project: () => string): Try =>
  async (db, me) => {
    const run = { project: project(), cards: ['one'], task: me, client: me }
    // Passes on the error alone. The first to begin gets an empty list, since nobody is in the
    // way, and the test would take that for a refusal. The admin, who comes after the member, is
    // told of the member's run, which is no error either.
    return { error: (await db.rpc('begin_run', run)).error }
  }

const writeCards =
  (project: () => string): Try =>
  async (db, me) => {
    // Each person writes a card with an id of their own. With a shared id the second one would
    // meet the first one's version, and the try would be about that instead of about access.
    const card = { ...RECORDS.cards, project_id: project(), id: `${me}'s`, updated_by: me }
    return { error: (await db.rpc('write_cards', { cards: [card], before: {} })).error }
  }

/**
 * The rows run from top to bottom against one database and build on each other: 'sees invites'
 * needs what 'invites' made, and 'sees the rules' what 'sets rules' wrote. A row that expects
 * nobody to change or delete something passes just as well when nothing matches, so what it aims
 * at has to exist by then.
 */
const rows: readonly (readonly [what: string, who: string, attempt: Try])[] = [
  ["sees the owner's profile", TEAM, db => db.from('profiles').select().eq('id', people.owner.id)],
  [
    'sets their own view',
    SIGNED_IN,
    (db, me) => db.from('profiles').update({ app_view: 'simple' }).eq('id', me).select(),
  ],
  [
    'renames themselves',
    NOBODY,
    (db, me) => db.from('profiles').update({ display_name: 'X' }).eq('id', me).select(),
  ],
  [
    "sets others' view",
    NOBODY,
    (db, me) => db.from('profiles').update({ app_view: 'simple' }).neq('id', me).select(),
  ],
  ['makes a profile', NOBODY, insert('profiles', () => ({ id: randomUUID() }))],

  ['sees the team', TEAM, db => db.from('teams').select().eq('id', ids.team)],
  [
    'sees its members',
    TEAM,
    db => db.from('team_members').select('role, teams(id, name, plan)').eq('team_id', ids.team),
  ],
  ['sees who was in it', TEAM, db => db.from('former_members').select().eq('team_id', ids.team)],
  [
    'takes a former member’s name',
    NOBODY,
    insert('former_members', me => ({ team_id: ids.team, user_id: me, name: 'Ben' })),
  ],
  ['makes a team', SIGNED_IN, db => db.rpc('create_team', { team_name: 'Mine' })],
  ['makes a team without a name', NOBODY, db => db.rpc('create_team', { team_name: ' ' })],
  ['makes a team past the function', NOBODY, insert('teams', () => ({ name: 'Mine' }))],
  ['renames the team', NOBODY, db => db.from('teams').update({ name: 'Mine' }).eq('id', ids.team).select()],
  [
    'joins without an invite',
    NOBODY,
    insert('team_members', me => ({ team_id: ids.otherTeam, user_id: me })),
  ],
  [
    'makes themselves owner',
    NOBODY,
    (db, me) => db.from('team_members').update({ role: 'owner' }).eq('user_id', me).select(),
  ],
  ['removes a member', NOBODY, db => db.from('team_members').delete().eq('team_id', ids.team).select()],
  ['invites', MANAGERS, insert('team_invites', () => ({ team_id: ids.team }))],
  ['sees invites', MANAGERS, db => db.from('team_invites').select().eq('team_id', ids.team)],
  [
    'makes an invite last longer',
    NOBODY,
    db => db.from('team_invites').update({ expires_at: '2099-01-01' }).eq('team_id', ids.team).select(),
  ],
  ['joins with a made-up code', NOBODY, db => db.rpc('accept_invite', { invite_token: 'x' })],

  ["sees the owner's account", 'owner', db => db.from('accounts').select()],
  ["reads the owner's account", 'owner', db => db.rpc('my_account')],
  ['gives themselves credits', NOBODY, insert('accounts', me => ({ user_id: me, credits_micros: 1 }))],
  [
    'adds to their credits',
    NOBODY,
    (db, me) => db.from('accounts').update({ credits_micros: 9 }).eq('user_id', me).select(),
  ],

  ['sees a shared project', TEAM, db => db.from('projects').select().eq('id', ids.project)],
  ["sees the owner's own project", 'owner', db => db.from('projects').select().eq('id', ids.backup)],
  ['backs up a project', SIGNED_IN, insert('projects', () => ({ name: 'Own' }))],
  [
    'makes a project for somebody else',
    NOBODY,
    insert('projects', () => ({ name: 'Own', created_by: randomUUID() })),
  ],
  ['shares a new project', TEAM, insert('projects', () => ({ name: 'New', team_id: ids.team }))],
  [
    'moves their own project into the team',
    TEAM,
    async db => {
      // The person makes the project with their own client, since the try is about a project that
      // is theirs. Somebody who isn't signed in gets no row back; the random id then matches no
      // project, and the try ends as a refusal.
      const { data } = await db.from('projects').insert({ name: 'Moved' }).select().single()
      return db
        .from('projects')
        .update({ team_id: ids.team })
        .eq('id', data?.id ?? randomUUID())
        .select()
    },
  ],
  [
    "moves the owner's own project into the team",
    'owner',
    async db => {
      const { id } = await made('projects', { name: 'Moved' })
      return db.from('projects').update({ team_id: ids.team }).eq('id', id).select()
    },
  ],
  [
    'moves a shared project away',
    NOBODY,
    db => db.from('projects').update({ team_id: ids.otherTeam }).eq('id', ids.project).select(),
  ],
  [
    'makes a shared project private',
    NOBODY,
    db => db.from('projects').update({ team_id: null }).eq('id', ids.project).select(),
  ],
  [
    'renames a project',
    NOBODY,
    db => db.from('projects').update({ name: 'X' }).eq('id', ids.backup).select(),
  ],
  ['deletes a project', NOBODY, db => db.from('projects').delete().eq('id', ids.project).select()],
  ...recordRows,

  ["sees everyone's channel", TEAM, db => db.from('channels').select().eq('id', ids.everyone)],
  [
    'makes a second one',
    NOBODY,
    insert('channels', () => ({ team_id: ids.team, kind: 'team', name: 'Everyone' })),
  ],
  [
    "makes a project's channel",
    TEAM,
    async db => {
      const { id } = await made('projects', { name: 'P', team_id: ids.team })
      return db
        .from('channels')
        .insert({ team_id: ids.team, project_id: id, kind: 'project', name: 'P' })
        .select()
    },
  ],
  [
    "makes a channel for another team's project",
    NOBODY,
    insert('channels', () => ({ team_id: ids.team, project_id: ids.backup, kind: 'project' })),
  ],
  [
    'makes a direct channel past the function',
    NOBODY,
    insert('channels', me => ({ team_id: ids.team, kind: 'dm', pair: [me, people.owner.id] })),
  ],
  [
    'sees a direct channel of two',
    PAIR,
    db => db.from('channels').select('id, channel_members(user_id)').eq('id', ids.direct),
  ],
  ['sees who is in it', PAIR, db => db.from('channel_members').select().eq('channel_id', ids.direct)],
  [
    'lets themselves into it',
    NOBODY,
    insert('channel_members', me => ({ channel_id: ids.direct, user_id: me })),
  ],
  [
    'writes directly to the member',
    MANAGERS,
    db => db.rpc('open_dm', { team: ids.team, other: people.member.id }),
  ],
  [
    'writes directly to the stranger',
    NOBODY,
    db => db.rpc('open_dm', { team: ids.team, other: people.stranger.id }),
  ],
  [
    'posts to everyone',
    TEAM,
    insert('messages', me => ({ channel_id: ids.everyone, author_id: me, body: 'Hi' })),
  ],
  [
    'posts as somebody else',
    NOBODY,
    insert('messages', () => ({ channel_id: ids.everyone, author_id: randomUUID(), body: 'Hi' })),
  ],
  [
    'attaches what is no list',
    NOBODY,
    insert('messages', me => ({ channel_id: ids.everyone, author_id: me, attachments: {} })),
  ],
  [
    'posts to the two',
    PAIR,
    insert('messages', me => ({ channel_id: ids.direct, author_id: me, body: 'Hi' })),
  ],
  [
    'reads what everyone gets',
    TEAM,
    db => db.from('messages').select('*, channels(team_id, kind, name)').eq('channel_id', ids.everyone),
  ],
  ['reads what the two write', PAIR, db => db.from('messages').select().eq('channel_id', ids.direct)],
  [
    'changes a message',
    NOBODY,
    db => db.from('messages').update({ body: 'X' }).eq('channel_id', ids.everyone).select(),
  ],
  ['deletes a message', NOBODY, db => db.from('messages').delete().eq('channel_id', ids.everyone).select()],

  ['sees who drives what', PAIR, db => db.from('drive_grants').select().eq('id', ids.grant)],
  [
    'lends an agent to the member',
    MANAGERS,
    insert('drive_grants', me => grantTo(people.member.id, { granted_by: me })),
  ],
  [
    "lends somebody else's agent",
    NOBODY,
    insert('drive_grants', () => grantTo(people.member.id, { granted_by: randomUUID() })),
  ],
  ['lends an agent to the stranger', NOBODY, insert('drive_grants', () => grantTo(people.stranger.id))],
  [
    'lends an agent of a project that is not shared',
    NOBODY,
    insert('drive_grants', () => grantTo(people.member.id, { project_id: ids.backup })),
  ],
  [
    'revokes a grant',
    'owner',
    async db => {
      // A new grant for each try, since revoking is final, as the next row checks. The owner lends
      // it, so the admin, who may lend agents too, is tried on somebody else's grant.
      const { id } = await made('drive_grants', grantTo(people.member.id))
      return db.from('drive_grants').update({ revoked_at: at }).eq('id', id).select()
    },
  ],
  [
    'revokes it again',
    NOBODY,
    db => db.from('drive_grants').update({ revoked_at: null }).eq('id', ids.revoked).select(),
  ],
  [
    'makes a grant last longer',
    NOBODY,
    db => db.from('drive_grants').update({ expires_at: '2099-01-01' }).eq('id', ids.grant).select(),
  ],
  ['drives', 'member', insert('drive_inputs', () => ({ grant_id: ids.grant, body: 'Go' }))],
  ['drives after the end', NOBODY, insert('drive_inputs', () => ({ grant_id: ids.expired, body: 'Go' }))],
  [
    'drives after it was revoked',
    NOBODY,
    insert('drive_inputs', () => ({ grant_id: ids.revoked, body: 'Go' })),
  ],
  ["sees the driver's lines", PAIR, db => db.from('drive_inputs').select().eq('id', ids.input)],
  [
    "takes a driver's line",
    'owner',
    db => db.from('drive_inputs').update({ handled_at: at }).eq('id', ids.input).select(),
  ],
  [
    "changes a driver's line",
    NOBODY,
    db => db.from('drive_inputs').update({ body: 'Stop' }).eq('id', ids.input).select(),
  ],
  ["enters a driver's room", PAIR, enter(() => `drive:${ids.grant}`)],
  ['enters it after the end', NOBODY, enter(() => `drive:${ids.expired}`)],
  ['enters it after it was revoked', NOBODY, enter(() => `drive:${ids.revoked}`)],
  ["enters a note's room", TEAM, enter(() => `note:${ids.project}:n1`)],
  ['enters the room of a note that is not shared', NOBODY, enter(() => `note:${ids.backup}:n1`)],
  ['enters another room', NOBODY, enter(() => 'kitchen')],

  ['shares an agent', TEAM, insert('team_agents', newAgent)],
  ['sees the library', TEAM, db => db.from('team_agents').select().eq('team_id', ids.team)],
  ['shares an agent as somebody else', NOBODY, insert('team_agents', () => newAgent(randomUUID()))],
  [
    "updates the owner's agent",
    'owner',
    (db, me) =>
      db
        .from('team_agents')
        .update({ role: 'Baker', updated_by: me })
        .eq('created_by', people.owner.id)
        .select(),
  ],
  [
    'moves an agent to another team',
    NOBODY,
    db => db.from('team_agents').update({ team_id: ids.otherTeam }).eq('team_id', ids.team).select(),
  ],
  [
    "removes the owner's agent",
    MANAGERS,
    async db => {
      // The admin's try deletes one agent and the owner needs another to delete, hence a new one
      // each time. Its maker is the owner, so the member is tried on an agent that isn't their
      // own.
      const { id } = await made('team_agents', newAgent(people.owner.id))
      return db.from('team_agents').delete().eq('id', id).select()
    },
  ],

  [
    'sets rules',
    MANAGERS,
    db =>
      db
        .from('team_rules')
        .upsert({ team_id: ids.team, deny_rules: ['Bash(rm *)'] })
        .select(),
  ],
  ['sees the rules', TEAM, db => db.from('team_rules').select().eq('team_id', ids.team)],
  ['removes the rules', NOBODY, db => db.from('team_rules').delete().eq('team_id', ids.team).select()],
  ['sees how they changed', TEAM, db => db.from('team_rule_changes').select().eq('team_id', ids.team)],
  ['makes up a change', NOBODY, insert('team_rule_changes', () => ({ team_id: ids.team, after: {} }))],
  ['forgets a change', NOBODY, db => db.from('team_rule_changes').delete().eq('team_id', ids.team).select()],

  [
    'reports use',
    TEAM,
    insert('usage_events', () => ({ team_id: ids.team, project_id: ids.project, cost_usd: 0.5, tokens: 7 })),
  ],
  [
    'reports a negative cost',
    NOBODY,
    insert('usage_events', () => ({ team_id: ids.team, project_id: ids.project, cost_usd: -1 })),
  ],
  [
    'reports a cost that is no number',
    NOBODY,
    insert('usage_events', () => ({ team_id: ids.team, project_id: ids.project, cost_usd: 'NaN' })),
  ],
  [
    "reports use of another team's project",
    NOBODY,
    insert('usage_events', () => ({ team_id: ids.team, project_id: ids.backup, tokens: 1 })),
  ],
  [
    'sees what was used',
    TEAM,
    db => db.from('usage_events').select('*, projects(name)').eq('team_id', ids.team),
  ],
  ['forgets what was used', NOBODY, db => db.from('usage_events').delete().eq('team_id', ids.team).select()],
  ['begins a card of a shared project', TEAM, beginRun(() => ids.project)],
  [
    'claims work on a shared project',
    TEAM,
    async (db, me) => ({
      error: (await db.rpc('claim_work', { project: ids.project, work: me, client: me, lasts: 0 })).error,
    }),
  ],
  ["begins a card of the owner's own project", 'owner', beginRun(() => ids.backup)],
  ['writes cards of a shared project', TEAM, writeCards(() => ids.project)],
  ["writes cards of the owner's own project", 'owner', writeCards(() => ids.backup)],
  ['reads who runs a card', NOBODY, db => db.from('card_runs').select()],
  [
    'takes a card from whoever runs it',
    NOBODY,
    db => db.from('card_runs').update({ client_id: 'mine' }).eq('project_id', ids.project).select(),
  ],

  ["reads the month's spend", TEAM, db => db.rpc('month_spend', { t: ids.team })],

  ['records a file', TEAM, insert('team_files', () => newFile())],
  [
    'records a file under another path',
    NOBODY,
    insert('team_files', () => newFile({ storage_path: `${ids.team}/x` })),
  ],
  [
    'records a file that has no room',
    NOBODY,
    insert('team_files', () => newFile({ size: 5 * 1024 ** 3 + 1 })),
  ],
  ['records a file of the outside service', NOBODY, insert('team_files', () => newFile({ backend: 'r2' }))],
  ["sees the team's files", TEAM, db => db.from('team_files').select().eq('team_id', ids.team)],
  [
    'renames a file',
    NOBODY,
    db => db.from('team_files').update({ name: 'X' }).eq('team_id', ids.team).select(),
  ],
  [
    "deletes the owner's file",
    MANAGERS,
    async db => {
      const { id } = await made('team_files', newFile())
      return db.from('team_files').delete().eq('id', id).select()
    },
  ],
  ["reads the team's storage", TEAM, db => db.rpc('team_storage', { t: ids.team })],
  ['asks where files go', SIGNED_IN, db => db.rpc('file_upload_target')],
  ['uploads', TEAM, db => upload(db, `${ids.team}/${randomUUID()}`)],
  ['uploads outside the team', NOBODY, db => upload(db, `x/${randomUUID()}`)],
  [
    'uploads over a file',
    NOBODY,
    db => db.storage.from('team-files').upload(`${ids.team}/kept`, 'x', { upsert: true }),
  ],
  ['downloads', TEAM, db => db.storage.from('team-files').download(`${ids.team}/kept`)],
  [
    "deletes the owner's bytes",
    MANAGERS,
    async db => {
      const path = `${ids.team}/${randomUUID()}`
      done(await upload(people.owner.db, path))
      // `remove` answers with the list of what it removed, so an empty one counts as refused even
      // when no error comes with it.
      return db.storage.from('team-files').remove([path])
    },
  ],
]

// Sets the scene that the tests share. The order follows what each step needs: people before
// teams, teams before projects, projects before grants, and a living grant before the member's
// line. Steps that the rows expect to be refused to everybody, such as changing a role, go through
// `server.sql` instead of a person's client.
beforeAll(async () => {
  server = await teamServer()
  people.nobody = { id: randomUUID(), email: '', password: '', db: await anyone() }
  // One after the other, because `Object.entries` later gives the names in the order in which they
  // were set, and expected texts such as 'member admin owner' rely on it. 'nobody' is set before
  // them and so comes first.
  for (const name of ['stranger', 'member', 'admin', 'owner'] as const) people[name] = await newPerson(name)
  const { member, admin, owner } = people
  ids.team = await newTeam(owner, member, admin)
  // Its owner is none of the five, so the rows that join this team or move things into it aim at
  // one where nobody in the table belongs.
  ids.otherTeam = await newTeam(await newPerson('Somebody'))
  await server.sql("update team_members set role = 'admin' where user_id = $1", admin.id)
  await server.sql('insert into accounts (user_id) values ($1)', owner.id)
  const left = "insert into former_members (team_id, user_id, name) values ($1, gen_random_uuid(), 'Cleo')"
  await server.sql(left, ids.team)
  ids.project = (await made('projects', { name: 'Shared', team_id: ids.team })).id
  ids.backup = (await made('projects', { name: 'Own' })).id
  ids.everyone = (await made('channels', { team_id: ids.team, kind: 'team', name: 'Everyone' })).id
  ids.direct = done(await owner.db.rpc('open_dm', { team: ids.team, other: member.id }))
  // Three grants that start alike. The statements after the loop end one by revoking it and
  // another by letting it run out, so that a difference between the rows that use them comes down
  // to this.
  for (const grant of ['grant', 'revoked', 'expired'] as const) {
    ids[grant] = (await made('drive_grants', grantTo(member.id))).id
  }
  await server.sql('update drive_grants set revoked_at = now() where id = $1', ids.revoked)
  await server.sql('update drive_grants set expires_at = now() where id = $1', ids.expired)
  const input = await member.db
    .from('drive_inputs')
    .insert({ grant_id: ids.grant, body: 'Hi' })
    .select()
    .single()
  ids.input = done(input).id
  done(await upload(owner.db, `${ids.team}/kept`))
})

it.each(rows)('%s: %s', async (_what, who, attempt) => {
  const able: string[] = []
  for (const [name, { db, id }] of Object.entries(people)) {
    const { data, error } = await attempt(db, id)
    // Row level security hides rows rather than complain: a select, update or delete that reaches
    // none comes back without an error and with an empty list. So an empty list counts as refused.
    // Whatever else has no error counts as allowed, also an answer without data, such as that of a
    // room.
    if (!error && !(Array.isArray(data) && !data.length)) able.push(name)
  }
  expect(able.join(' ')).toBe(who)
})

it('guards every table and function', async () => {
  // Lists the ordinary tables of the public schema without row level security, and the functions
  // there that the `anon` role may run. Postgres lets everybody run a new function until that
  // right is taken away, so one added without this step turns up here by name.
  const open = await server.sql(`
    select relname as name from pg_class
    where relnamespace = 'public'::regnamespace and relkind = 'r' and not relrowsecurity
    union all select proname from pg_proc
    where pronamespace = 'public'::regnamespace and has_function_privilege('anon', oid, 'execute')`)
  expect(open).toEqual([])
})

it('lets one person in with each invite, for 14 days, in the role that they have', async () => {
  const { owner, admin, member, stranger } = people
  const newcomer = await newPerson('New')
  const invite = async (): Promise<string> => {
    // Asks for a token and an end that the server has to replace. What comes back must be 32
    // hexadecimal digits, which 'chosen' is not. The end is put to the test further down.
    const row = { team_id: ids.team, token: 'chosen', expires_at: '2099-01-01' }
    return done(await owner.db.from('team_invites').insert(row).select().single()).token
  }
  const accept = (by: Person, code: string) => by.db.rpc('accept_invite', { invite_token: code })
  const code = await invite()
  expect(code).toMatch(/^[0-9a-f]{32}$/)
  // Those who are in the team already leave it to whom it is for.
  for (const person of [admin, newcomer, newcomer]) expect(done(await accept(person, code))).toBe(ids.team)
  const roles = done(await owner.db.from('team_members').select('user_id, role').eq('team_id', ids.team))
  expect(roles).toContainEqual({ user_id: admin.id, role: 'admin' })
  expect(roles).toContainEqual({ user_id: member.id, role: 'member' })
  expect((await accept(stranger, code)).error?.message).toContain('used already')
  const old = await invite()
  // Moving the end back by 14 days makes the invite run out if the server gave it 14 days. Had it
  // kept the 2099 that was asked for, the end would still lie far ahead and the stranger would get
  // in.
  await server.sql(
    "update team_invites set expires_at = expires_at - interval '14 days' where token = $1",
    old,
  )
  expect((await accept(stranger, old)).error?.message).toContain('older than 14 days')
  await server.sql('delete from team_members where user_id = $1', newcomer.id)
})

it('never leaves a team without somebody who manages it', async () => {
  const [first, second, third] = [await newPerson('A'), await newPerson('B'), await newPerson('C')]
  const team = await newTeam(first, second, third)
  const roles = () =>
    server.sql('select user_id, role from team_members where team_id = $1 order by joined_at', team)
  await server.sql('delete from team_members where user_id = $1', third.id)
  expect(await roles()).toMatchObject([{ role: 'owner' }, { role: 'member' }])
  // Here the owner goes because the account is deleted, not because somebody removed them from the
  // team. The membership must go along with it, and the one who is left has to rise from member to
  // owner.
  await server.sql('delete from auth.users where id = $1', first.id)
  expect(await roles()).toEqual([{ user_id: second.id, role: 'owner' }])
})

it('fills in who and when by itself', async () => {
  const { owner, member } = people
  const project = (await made('projects', { name: 'Spent', team_id: ids.team })).id
  const use = { team_id: ids.team, project_id: project, cost_usd: 2.5, user_id: owner.id, at }
  const used = done(await member.db.from('usage_events').insert(use).select().single())
  expect(used.user_id).toBe(member.id)
  expect(Date.parse(used.at)).toBeGreaterThan(Date.parse(at))
  // Entered with SQL, as a client's report gets the present time. 32 days back lies in an earlier
  // month whatever today is, since no month has more than 31. If it were counted, the sum below
  // would be 2.5 + 9 = 11.5.
  await server.sql(
    "insert into usage_events (team_id, project_id, user_id, cost_usd, at) values ($1, $2, $3, 9, now() - interval '32 days')",
    ids.team,
    project,
    member.id,
  )
  const spend = done(await owner.db.rpc('month_spend', { t: ids.team }))
  expect(spend.projects[project]).toBe(2.5)

  const file = newFile({ uploaded_by: owner.id, created_at: at })
  expect(done(await member.db.from('team_files').insert(file).select().single()).uploaded_by).toBe(member.id)
})

it('gives a card to the first computer that begins it, until it leaves Doing', async () => {
  const { owner, member } = people
  const project = (await made('projects', { name: 'Raced', team_id: ids.team })).id
  // Answers with the runs that stand in the way, by task id; an empty list means that this client
  // has the cards. `more` can ask for other cards, or say what the client knows of earlier runs.
  const begin = async ({ db }: Person, client: string, more: object = {}): Promise<readonly string[]> => {
    const run = { project, cards: ['menu', 'sign'], task: `${client}'s`, client, ...more }
    return done(await db.rpc('begin_run', run)).map((other: { task_id: string }) => other.task_id)
  }
  const move = async (
    column_name: string,
    client_id: string,
    task_id: string | null = null,
  ): Promise<void> => {
    const row = { ...RECORDS.cards, project_id: project, id: 'menu', column_name, client_id, task_id }
    done(await member.db.from('cards').upsert(row).select())
  }
  const answers = await Promise.all([begin(owner, 'a'), begin(member, 'b'), begin(owner, 'c')])
  const [first = ''] = answers.flat()
  // The winner adds nothing, and each of the two others names the winner's run twice, once for
  // 'menu' and once for 'sign': 0 + 2 + 2 = 4. If two clients had got one card each, there would
  // be two different ids.
  expect(answers.flat()).toEqual([first, first, first, first])
  const winner = first.slice(0, 1)
  expect(await begin(owner, winner)).toEqual([])
  // The claim holds for each card by itself, so 'sign' alone is refused too. Once the client names
  // that run as `ended`, it gets the card.
  expect(await begin(owner, 'd', { cards: ['sign'] })).toEqual([first])
  expect(await begin(owner, 'd', { cards: ['sign'], ended: first })).toEqual([])

  await move('doing', winner, first)
  // Makes the claims an hour old. 'menu' is still held, because its card is in Doing with the
  // winner's run. 'sign' has no card, and its old claim no longer counts, so the next answer names
  // one run and not two.
  await server.sql("update card_runs set begun_at = now() - interval '1 hour' where project_id = $1", project)
  expect(await begin(owner, 'e')).toEqual([first])
  await move('todo', 'e')
  await move('doing', winner, first)
  expect(await begin(owner, 'e')).toEqual([first])
  await move('review', winner, first)
  // Who hasn't heard of that yet doesn't do it again.
  expect(await begin(owner, 'e', { over: ['an older run'] })).toEqual([first])
  expect(await begin(owner, 'e', { over: [first] })).toEqual([])
  await move('doing', 'e')
  expect(await begin(owner, 'e')).toEqual([])
})

it('writes a card only over the version that it was made from', async () => {
  const { member } = people
  const project_id = (await made('projects', { name: 'Edited', team_id: ids.team })).id
  const at = (minute: number): string => `2026-01-01T10:0${minute}:00.000Z`
  const write = async (title: string, minute: number, before?: number): Promise<unknown> => {
    const card = { ...RECORDS.cards, project_id, id: 'menu', title, updated_at: at(minute) }
    const known = before === undefined ? {} : { menu: at(before) }
    return done(await member.db.rpc('write_cards', { cards: [card], before: known }))
  }
  const titles = () => server.sql('select title from cards where project_id = $1', project_id)
  // 10:02 goes in, as there is no card yet. 10:01 comes without a known version and is older, so
  // it is refused. 10:04 was made from 10:02, which is what is stored, and goes in. 10:05 was made
  // from 10:02 as well, but by now 10:04 is stored, so it is refused although it is the newest.
  expect(await write('First', 2)).toEqual([])
  expect(await write('Older', 1)).toEqual(['menu'])
  expect(await write('Second', 4, 2)).toEqual([])
  expect(await write('Late', 5, 2)).toEqual(['menu'])
  expect(await titles()).toEqual([{ title: 'Second' }])
})

it('tells whoever writes a deleted card again as it once was from those who had it since', async () => {
  const { owner, member } = people
  const project_id = (await made('projects', { name: 'Back', team_id: ids.team })).id
  const write = async (title: string, updated_at: string): Promise<void> => {
    const card = { ...RECORDS.cards, project_id, id: 'menu', title, updated_at }
    done(await member.db.rpc('write_cards', { cards: [card], before: {} }))
  }
  await write('Latest', '2026-01-01T10:05:00.000Z')
  done(await owner.db.from('cards').delete().match({ project_id, id: 'menu' }).select())
  // The text may go back to an older one, but the time may not: whoever still has the version of
  // 10:05 would take 10:02 for older news. So the card gets a time one millisecond after the
  // deleted version, 10:05:00.001.
  await write('As it was', '2026-01-01T10:02:00.000Z')
  const row = done(await member.db.from('cards').select('title, updated_at').match({ project_id }).single())
  expect(row.title).toBe('As it was')
  expect(Date.parse(row.updated_at)).toBe(Date.parse('2026-01-01T10:05:00.001Z'))
  done(await owner.db.from('projects').delete().match({ id: project_id }).select())
})

it('keeps agents from being lent where the rules forbid it', async () => {
  const { owner, member } = people
  const team = await newTeam(owner, member)
  const project = (await made('projects', { name: 'Strict', team_id: team })).id
  done(await owner.db.from('team_rules').upsert({ team_id: team, allow_codrive: false }).select())
  // The owner may lend agents in the shared team, so the refusal here comes from the rule, which
  // binds those who manage the team too. The team is a new one because the rule would stop the
  // grants of other rows.
  const { error } = await owner.db.from('drive_grants').insert(grantTo(member.id, { project_id: project }))
  expect(error?.message).toBe("Your team's rules don't allow co-drive.")
  const [change] = done(await member.db.from('team_rule_changes').select().eq('team_id', team))
  expect(change).toMatchObject({ changed_by: owner.id, before: null, after: { allow_codrive: false } })
  // Who manages two teams could otherwise free one of its rules.
  const moved = await owner.db
    .from('team_rules')
    .update({ team_id: await newTeam(owner) })
    .eq('team_id', team)
  expect(moved.error?.message).toBe('"team_id" can\'t be changed.')
})

it('takes files of up to 50 MB', async () => {
  // Exactly 50 × 1024 × 1024 = 52,428,800 bytes, which must go through. A single byte more has to
  // be refused.
  const largest = Buffer.alloc(50 * 1024 * 1024)
  done(await upload(people.member.db, `${ids.team}/${randomUUID()}`, largest))
  const more = Buffer.concat([largest, Buffer.from('x')])
  expect((await upload(people.member.db, `${ids.team}/${randomUUID()}`, more)).error).toBeTruthy()
})

it('sends changes to those who may read them', async () => {
  const heard: unknown[] = []
  // Waits for the system message and not just for the channel to be joined, because database
  // changes are heard once that subscription stands, which is later. A note written in between
  // would be missed.
  const listen = ({ db }: Person, name: string): Promise<void> =>
    new Promise(resolve => {
      const wish = {
        event: '*',
        schema: 'public',
        table: 'notes',
        filter: `project_id=eq.${ids.project}`,
      } as const
      // Keeps the listener, the kind of change, the id and a mark. A deletion has no new row, so
      // what is left of the old one is kept in place of the id. The mark is null when there were
      // no errors; otherwise it tells whether the body came along.
      db.channel(name)
        .on('postgres_changes', wish, ({ eventType, new: now, old, errors }) =>
          heard.push([name, eventType, 'id' in now ? now.id : old, errors && 'body' in now]),
        )
        .on('system', {}, () => resolve())
        .subscribe()
    })
  await listen(people.member, 'member')
  await listen(people.stranger, 'stranger')
  const note = { ...RECORDS.notes, project_id: ids.project }
  const { db } = people.owner
  await db.from('notes').insert({ ...note, id: 'live' })
  // With 1,048,576 characters the body is too large for a change message. The event still arrives,
  // but with an error and without the body, hence the `false` below.
  await db.from('notes').upsert({ ...note, id: 'live', body: 'x'.repeat(1024 * 1024) })
  await db.from('notes').delete().eq('project_id', ids.project).eq('id', 'live')
  // A deletion carries the key of the row and nothing else. It reaches the stranger as well, who
  // hears neither of the insert nor of the update.
  const key = { project_id: ids.project, id: 'live' }
  await expect
    .poll(() => heard)
    .toEqual([
      ['member', 'INSERT', 'live', null],
      ['member', 'UPDATE', 'live', false],
      ['member', 'DELETE', key, null],
      ['stranger', 'DELETE', key, null],
    ])
})

it('carries what is said in a room to the others in it', async () => {
  const heard: string[] = []
  const rooms = [people.member, people.admin].map(({ db }, at) =>
    db
      .channel(`note:${ids.project}:n2`, { config: { private: true } })
      .on('broadcast', { event: 'y' }, ({ payload }) => heard.push(`${at} hears ${payload.k}`)),
  )
  // Both have to be in the room before either speaks, since a broadcast isn't repeated for those
  // who join later.
  for (const room of rooms) {
    await new Promise<void>(resolve => room.subscribe(status => status === 'SUBSCRIBED' && resolve()))
  }
  await rooms[0]?.send({ type: 'broadcast', event: 'y', payload: { k: 'hello' } })
  await rooms[1]?.send({ type: 'broadcast', event: 'y', payload: { k: 'sync' } })
  // Nobody hears their own message, so two entries are expected and not four. 0 is the member and
  // 1 the admin. The messages may arrive in either order, hence the sorting.
  await expect.poll(() => heard.toSorted()).toEqual(['0 hears sync', '1 hears hello'])
})
