-- Finished work in a pull request is on GitHub, whoever leaves the team. So its card stays in Review and belongs to no
-- computer from then on: one of those who are left goes on with it. Should its person be taken back before that, their
-- computer has it again.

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
          'It is finished on the computer of %s, who isn''t in the team any more. Start it to have it done anew.',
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
