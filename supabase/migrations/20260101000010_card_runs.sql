-- Two people's computers may start one card at the same moment, and both agents would cost money. So a computer says
-- here which cards it begins, and the first has them until they leave Doing. Only `begin_run` reads and writes this.

create table public.card_runs (
  project_id uuid not null references public.projects on delete cascade,
  -- The card's own row may come a moment later.
  card_id text not null,
  -- What that computer calls the run.
  task_id text not null,
  client_id text not null,
  user_id uuid not null,
  begun_at timestamptz not null default now(),
  primary key (project_id, card_id)
);

alter table public.card_runs enable row level security;

-- Begins a run of some cards, or gives those that another computer has. `ended` is a run that somebody stopped from
-- afar, whose computer may not know of it yet.
create function public.begin_run(project uuid, cards text[], task text, client text, ended text default null)
returns setof public.card_runs
language plpgsql security definer set search_path = '' as $$
begin
  if project not in (select private.my_projects()) then
    raise exception using errcode = '42501', message = 'This project isn''t shared with you any more.';
  end if;
  -- One after another, or two that ask at once would both find nobody.
  perform pg_advisory_xact_lock(hashtextextended(project::text, 0));
  return query select run.* from public.card_runs run
    where run.project_id = project and run.card_id = any (cards)
      and run.client_id <> client and run.task_id is distinct from ended
      -- A computer that went away before its card came has it no longer.
      and (run.begun_at > now() - interval '1 minute' or exists (
        select from public.cards card
        where card.project_id = project and card.id = run.card_id and card.column_name = 'doing'));
  if found then return; end if;
  insert into public.card_runs (project_id, card_id, task_id, client_id, user_id)
  select distinct project, card, task, client, auth.uid() from unnest(cards) card
  on conflict (project_id, card_id) do update
  set task_id = excluded.task_id, client_id = excluded.client_id, user_id = excluded.user_id, begun_at = now();
end $$;

revoke execute on function public.begin_run from public, anon;
grant execute on function public.begin_run to authenticated;

-- A run is over when its card leaves Doing. Whoever moves it without having heard of the run ends nothing.
create function private.end_run() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  delete from public.card_runs
  where project_id = old.project_id and card_id = old.id
    and (tg_op = 'DELETE' or new.client_id = client_id or new.task_id = task_id);
  return null;
end $$;

create trigger end_run after update on public.cards for each row
when (old.column_name = 'doing' and new.column_name <> 'doing') execute function private.end_run();
create trigger end_run_of_deleted after delete on public.cards for each row execute function private.end_run();
