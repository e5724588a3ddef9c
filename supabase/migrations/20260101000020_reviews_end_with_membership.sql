-- Finished work lies on the computer that did it until it is approved and lands from there. Once its person has left the
-- team, no approval gets there. So the card goes back to To do and says so, with the agent's report still on it. Should
-- they be taken back before somebody starts it, their computer puts it in Review again. Work in a pull request is on
-- GitHub, where anybody can merge it.

create function private.end_reviews() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.cards card
  set column_name = 'todo', client_id = null,
    -- Newer than what any computer has, whatever its clock says.
    updated_at = greatest(now(), card.updated_at + interval '1 millisecond'),
    extra = card.extra - array['bundledWith', 'branch', 'review'] || jsonb_build_object(
      'stoppedRun', card.task_id,
      'blocked', format(
        'It is finished on the computer of %s, who isn''t in the team any more. Start it to have it done anew.',
        coalesce(old.name, 'a teammate')))
  from public.projects project
  where project.team_id = old.team_id and card.project_id = project.id and card.column_name = 'review'
    and card.task_id is not null and not card.extra ? 'prUrl'
    -- "me" is whoever wrote the row.
    and case card.extra -> 'report' ->> 'at'
      when 'me' then card.updated_by = old.user_id
      else card.extra -> 'report' ->> 'at' = 'person:' || old.name end;
  return null;
end $$;

create trigger end_reviews after delete on public.team_members
for each row execute function private.end_reviews();
