-- Whoever leaves a team takes along what their agents work on, and the team never hears of its end. So those runs end
-- with the membership, and their cards say so.

create function private.end_runs() returns trigger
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
    extra = coalesce(card.extra, '{}') - 'bundledWith' || jsonb_build_object(
      'stoppedRun', ended.task_id,
      'blocked', format(
        'Its agent worked on the computer of %s, who isn''t in the team any more. Start it to have it done anew.',
        coalesce(old.name, 'a teammate')))
  from ended
  where card.project_id = ended.project_id and card.id = ended.card_id and card.column_name = 'doing'
    and (card.task_id = ended.task_id or card.extra ? 'bundledWith');
  return null;
end $$;

create trigger end_runs after delete on public.team_members
for each row execute function private.end_runs();
