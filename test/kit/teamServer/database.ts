/** The server's database: what the vendor sets up for each new project, and then the SQL that a team applies. */
import { getAuthSchemaSql, getStorageSchemaSql, SUPABASE_AUTH_HELPERS_SQL } from '@supabase/lite'
import { createPgliteConnection, type PGlite, type PgliteConnection } from '@supabase/lite/pglite'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'

/**
 * Builds a Postgres database in steps that lean on each other: schemas, roles and grants first,
 * then the migrations in order of their names, then a trigger on each published table that notes
 * its changes as rows in `kit`. The connection and its driver are one session, so later work
 * queues in `alone`.
 */
export type Database = {
  readonly connection: PgliteConnection
  readonly sql: PGlite
  /**
   * There is one session for all, and the packages that share it open transactions without asking each other. So
   * whoever uses it does so from within here, one after another.
   */
  readonly alone: <T>(work: () => Promise<T>) => Promise<T>
}

/**
 * Runs after the auth and storage schemas, which its grants name, and before the migrations, since
 * default privileges reach only what is created later.
 */
const HOSTED_PROJECT = `
  create role anon;
  create role authenticated;
  create role service_role bypassrls;
  create schema realtime;
  grant usage on schema public, auth, storage, realtime to anon, authenticated, service_role;
  alter default privileges in schema public grant all on tables to anon, authenticated, service_role;
  alter default privileges in schema public grant all on functions to anon, authenticated, service_role;
  grant all on storage.objects, storage.buckets to anon, authenticated, service_role;

  create table realtime.messages (
    id uuid primary key default gen_random_uuid(),
    topic text not null,
    extension text not null
  );
  alter table realtime.messages enable row level security;
  grant select, insert on realtime.messages to anon, authenticated, service_role;
  create function realtime.topic() returns text language sql stable
  as $$ select nullif(current_setting('realtime.topic', true), '') $$;
  create publication supabase_realtime;

  -- In place of the log that the hosted service reads.
  create schema kit;
  create table kit.mails (recipient text, link text, at timestamptz default now());
  create table kit.changes (
    id bigserial primary key, name text, type text, record jsonb, old_record jsonb
  );
  create function kit.note_change() returns trigger language plpgsql security definer as $$
  begin
    insert into kit.changes (name, type, record, old_record) values (
      tg_table_name, tg_op,
      case when tg_op <> 'DELETE' then to_jsonb(new) end, case when tg_op <> 'INSERT' then to_jsonb(old) end
    );
    return null;
  end $$;`

/**
 * Reads the publication, so it has to run after the migrations have filled it. Postgres fires
 * triggers of one kind by name, so `zz_` puts this one late.
 */
const NOTE_CHANGES = `
  do $$ declare name text; begin
    for name in select tablename from pg_publication_tables where pubname = 'supabase_realtime' loop
      execute format('create trigger zz_note_change after insert or update or delete on public.%I
        for each row execute function kit.note_change()', name);
    end loop;
  end $$`

export const openDatabase = async (migrations: string): Promise<Database> => {
  const connection = await createPgliteConnection({})
  const sql = connection.driver
  await sql.exec(SUPABASE_AUTH_HELPERS_SQL + getAuthSchemaSql() + getStorageSchemaSql() + HOSTED_PROJECT)
  // Sorted as text: `10_b` would run before `2_a`, so numbers need equal width.
  const files = (await readdir(migrations)).toSorted()
  const numbers = new Set(files.map(file => file.split('_')[0]))
  // `01_a.sql` and `01_b.sql` leave one number for two files, and 1 < 2 throws before either runs.
  if (numbers.size < files.length)
    throw new Error('Two migrations have one number, so a hosted project takes only one.')
  for (const file of files) {
    await sql.exec(await readFile(join(migrations, file), 'utf8'))
  }
  await sql.exec(NOTE_CHANGES)
  let last: Promise<unknown> = Promise.resolve()
  return {
    connection,
    sql,
    alone: work => {
      const result = last.then(work)
      // The caller still gets the failure through `result`, but the queue goes on from a promise
      // that doesn't reject, or one failure would refuse all later work. Work that awaits `alone`
      // inside itself would wait forever.
      last = result.catch(() => undefined)
      return result
    },
  }
}
