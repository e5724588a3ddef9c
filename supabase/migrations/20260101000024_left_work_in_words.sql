-- A card says why its run ended when somebody left the team, in words that stay true once they are taken back. What
-- lies on their computer is nothing for a new start to look for.

create or replace function private.end_runs() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  with ended as (
    delete from public.card_runs run using public.projects project
    where run.user_id = old.user_id and project.id = run.project_id and project.team_id = old.team_id
    returning run.project_id, run.card_id, run.task_id
  )
  update public.cards card
  set column_name = 'todo', client_id = null,
    -- Newer than what any computer has, whatever its clock says.
    updated_at = greatest(now(), card.updated_at + interval '1 millisecond'),
    -- Its branch is on that computer, unless it is in a pull request.
    extra = coalesce(card.extra, '{}') - 'bundledWith' - case when card.extra ? 'prUrl' then '' else 'branch' end
      || jsonb_build_object(
      'stoppedRun', ended.task_id,
      'blocked', format(
        'Its agent was at work on %s''s computer when they left the team. It can be started again, from the beginning.',
        coalesce(old.name, 'a teammate')))
  from ended
  where card.project_id = ended.project_id and card.id = ended.card_id and card.column_name = 'doing'
    and (card.task_id = ended.task_id or card.extra ? 'bundledWith');
  return null;
end $$;

create or replace function private.end_reviews() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.cards card
  set client_id = null,
    -- Newer than what any computer has, whatever its clock says.
    updated_at = greatest(now(), card.updated_at + interval '1 millisecond'),
    column_name = case when card.extra ? 'prUrl' then card.column_name else 'todo' end,
    task_id = case when card.extra ? 'prUrl' then null else card.task_id end,
    extra = case when card.extra ? 'prUrl'
      then card.extra - array['bundledWith', 'review']
        -- Nobody else would be asked for their review. "me" is whoever wrote the row.
        - case when card.extra ->> 'reviewer' = 'person:' || old.name
            or (card.extra ->> 'reviewer' = 'me' and card.updated_by = old.user_id)
          then 'reviewer' else '' end
      else card.extra - array['bundledWith', 'branch', 'review'] || jsonb_build_object(
        'stoppedRun', card.task_id,
        'blocked', format(
          'Its finished work was on %s''s computer when they left the team. It can be started again, from the beginning.',
          coalesce(old.name, 'a teammate')))
      end
  from public.projects project
  where project.team_id = old.team_id and card.project_id = project.id and card.column_name = 'review'
    and card.task_id is not null
    and case card.extra -> 'report' ->> 'at'
      when 'me' then card.updated_by = old.user_id
      else card.extra -> 'report' ->> 'at' = 'person:' || old.name end;
  return null;
end $$;
