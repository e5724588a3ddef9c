-- Computers tell by its time which version of a card or note is the latest. Somebody who hadn't heard that one was deleted
-- may write it again as it was before, with an older time than others have seen. They would never take that over, and
-- their next change would replace it. So what was deleted comes back with a time of its own.

create table private.deletions (
  project_id uuid not null references public.projects on delete cascade,
  kind text not null,
  id text not null,
  updated_at timestamptz not null,
  primary key (project_id, kind, id)
);

create function private.keep_time() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  -- A project that is deleted takes all its rows along.
  insert into private.deletions (project_id, kind, id, updated_at)
  select old.project_id, tg_table_name, old.id, old.updated_at
  from public.projects project where project.id = old.project_id
  on conflict (project_id, kind, id) do update set updated_at = excluded.updated_at;
  return null;
end $$;

create function private.go_on_from_time() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  last timestamptz;
begin
  delete from private.deletions
  where project_id = new.project_id and kind = tg_table_name and id = new.id
  returning updated_at into last;
  if last >= new.updated_at then new.updated_at := last + interval '1 millisecond'; end if;
  return new;
end $$;

create trigger keep_time after delete on public.cards for each row execute function private.keep_time();
create trigger keep_time after delete on public.notes for each row execute function private.keep_time();
create trigger go_on_from_time before insert on public.cards for each row execute function private.go_on_from_time();
create trigger go_on_from_time before insert on public.notes for each row execute function private.go_on_from_time();
