-- Whoever moves a card from Review to Done approves its work, which then lands from the computer that has it. That may be away,
-- and its person may leave the team before it hears of that. So the server remembers whose such work is. Once it has landed,
-- the card names its branch no longer.

create table private.approved_work (
  project_id uuid not null references public.projects on delete cascade,
  card_id text not null,
  task_id text not null,
  user_id uuid not null,
  report jsonb not null,
  primary key (project_id, card_id)
);

create function private.note_approved() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into private.approved_work (project_id, card_id, task_id, user_id, report)
  select new.project_id, new.id, new.task_id, member.user_id,
    (old.extra -> 'report') || jsonb_build_object('at', 'person:' || member.name)
  from public.projects project join public.team_members member on member.team_id = project.team_id
  where project.id = new.project_id and member.name is not null and member.user_id is distinct from new.updated_by
    -- "me" is whoever wrote the row.
    and case old.extra -> 'report' ->> 'at'
      when 'me' then member.user_id = old.updated_by
      else 'person:' || member.name = old.extra -> 'report' ->> 'at' end
  on conflict (project_id, card_id) do update
  set task_id = excluded.task_id, user_id = excluded.user_id, report = excluded.report;
  return null;
end $$;

create trigger note_approved after update on public.cards for each row
when (old.column_name = 'review' and new.column_name = 'done' and new.task_id is not null
  and old.extra ? 'report' and new.extra ? 'branch')
execute function private.note_approved();

create function private.leave_approved() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  with lost as (
    delete from private.approved_work work using public.projects project
    where work.user_id = old.user_id and project.id = work.project_id and project.team_id = old.team_id
    returning work.*
  )
  -- `leave_review` decides what becomes of it.
  update public.cards card
  set column_name = 'review', extra = card.extra || jsonb_build_object('report', lost.report)
  from lost
  where card.project_id = lost.project_id and card.id = lost.card_id and card.task_id = lost.task_id
    and card.column_name = 'done' and card.extra ? 'branch';
  return null;
end $$;

-- After `keep_name`, which has who they were.
create trigger leave_approved after delete on public.team_members
for each row execute function private.leave_approved();
