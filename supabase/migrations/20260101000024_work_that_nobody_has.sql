-- A card in Doing or in Review counts on what lies on one computer. Somebody who hasn't heard that its person has left the
-- team, or that the card was deleted and its agent stopped, may still write it as it was. So the server looks at each such
-- card when it is written, and puts it back to To do if nobody has its work any more.

-- A card that the server has changed: newer than what any computer has, whatever its clock says.
create function private.as_news(card public.cards) returns public.cards
language plpgsql set search_path = '' as $$
begin
  card.client_id := null;
  card.updated_at := greatest(now(), card.updated_at + interval '1 millisecond');
  return card;
end $$;

create function private.put_back(card public.cards, run text, why text) returns public.cards
language plpgsql set search_path = '' as $$
begin
  card.extra := coalesce(card.extra, '{}') - 'bundledWith'
    - case when card.column_name = 'review' then 'review' else '' end
    -- Its branch is on that computer, unless it is in a pull request.
    - case when card.extra ? 'prUrl' then '' else 'branch' end
    || jsonb_strip_nulls(jsonb_build_object('stoppedRun', run, 'blocked', why));
  card.column_name := 'todo';
  return private.as_news(card);
end $$;

-- Finished work that lies on the computer of somebody who has left is lost to the team. What is in a pull request is on
-- GitHub: its card stays in Review and belongs to no computer, and one of those who are left goes on with it.
create function private.leave_review() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  place text := new.extra -> 'report' ->> 'at';
  leaver public.former_members;
begin
  select gone.* into leaver
  from public.projects project join public.former_members gone on gone.team_id = project.team_id
  where project.id = new.project_id
    -- "me" is whoever wrote the row.
    and case place when 'me' then gone.user_id = new.updated_by else 'person:' || gone.name = place end
    and not exists (select from public.team_members where team_id = gone.team_id and user_id = gone.user_id);
  if not found then return new; end if;
  if not new.extra ? 'prUrl' then
    return private.put_back(new, new.task_id, format(
      'Its finished work was on %s''s computer when they left the team. It can be started again, from the beginning.',
      leaver.name));
  end if;
  new.task_id := null;
  new.extra := new.extra - array['bundledWith', 'review']
    -- Nobody else would be asked for their review.
    - case when new.extra ->> 'reviewer' = 'person:' || leaver.name
        or (new.extra ->> 'reviewer' = 'me' and new.updated_by = leaver.user_id)
      then 'reviewer' else '' end;
  return private.as_news(new);
end $$;

create trigger leave_review before insert or update on public.cards for each row
when (new.column_name = 'review' and new.task_id is not null) execute function private.leave_review();

-- What was deleted comes back with its run only from the computer that has it: all others have stopped it by that.
create function private.come_back() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if not exists (select from private.deletions where project_id = new.project_id and kind = 'cards' and id = new.id)
    -- Nobody else works on a private copy.
    or not exists (select from public.projects where id = new.project_id and team_id is not null)
  then return new; end if;
  delete from public.card_runs
  where project_id = new.project_id and card_id = new.id and client_id is distinct from new.client_id;
  if new.column_name <> 'doing' or (new.task_id is null and not coalesce(new.extra ? 'bundledWith', false))
    or exists (select from public.card_runs where project_id = new.project_id and card_id = new.id)
  then return new; end if;
  return private.put_back(new, new.task_id,
    'Its agent was stopped when the card was deleted. It can be started again, from the beginning.');
end $$;

-- Before `go_on_from_time`, which forgets the deletion: triggers go by their names.
create trigger come_back before insert on public.cards for each row execute function private.come_back();
drop trigger end_run_of_deleted on public.cards;

-- Whoever leaves a team takes along what their agents work on, and what they have finished.
create function private.leave_work() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  with ended as (
    delete from public.card_runs run using public.projects project
    where run.user_id = old.user_id and project.id = run.project_id and project.team_id = old.team_id
    returning run.project_id, run.card_id, run.task_id
  )
  update public.cards card
  set (column_name, client_id, updated_at, extra) = (
    select back.column_name, back.client_id, back.updated_at, back.extra
    from private.put_back(card, ended.task_id, format(
      'Its agent was at work on %s''s computer when they left the team. It can be started again, from the beginning.',
      coalesce(old.name, 'a teammate'))) back
  )
  from ended
  where card.project_id = ended.project_id and card.id = ended.card_id and card.column_name = 'doing'
    and (card.task_id = ended.task_id or card.extra ? 'bundledWith');
  -- `leave_review` looks at each.
  update public.cards card set column_name = card.column_name
  from public.projects project
  where project.team_id = old.team_id and card.project_id = project.id and card.column_name = 'review';
  return null;
end $$;

-- After `keep_name`, which has who they were.
create trigger leave_work after delete on public.team_members for each row execute function private.leave_work();
drop trigger end_runs on public.team_members;
drop trigger end_reviews on public.team_members;
drop function private.end_runs, private.end_reviews;
