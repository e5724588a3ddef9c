-- Another computer may finish a card just as it is started here, and that one's run is over then. So whoever begins a
-- run says which others they know to be over. A card that any other has finished is that one's.

drop function public.begin_run;

-- Begins a run of some cards, or gives those that another computer has, or has just finished. `ended` is a run that
-- somebody stopped from afar, whose computer may not know of it yet. Without `over`, finished cards begin again.
create function public.begin_run(
  project uuid, cards text[], task text, client text, ended text default null, over text[] default null
) returns setof public.card_runs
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
  return query select project, card.id, card.task_id, card.client_id, card.updated_by, card.updated_at
    from public.cards card
    where card.project_id = project and card.id = any (cards) and card.column_name in ('review', 'done')
      and card.client_id <> client and card.task_id <> task and card.task_id <> all (over);
  if found then return; end if;
  insert into public.card_runs (project_id, card_id, task_id, client_id, user_id)
  select distinct project, card, task, client, auth.uid() from unnest(cards) card
  on conflict (project_id, card_id) do update
  set task_id = excluded.task_id, client_id = excluded.client_id, user_id = excluded.user_id, begun_at = now();
end $$;

revoke execute on function public.begin_run from public, anon;
grant execute on function public.begin_run to authenticated;
