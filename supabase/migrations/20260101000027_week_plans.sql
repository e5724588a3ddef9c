-- A manager plans the next week once its team has been quiet for a while. Somebody may have a project open on several
-- computers, which then are quiet at the same time: so each says here that it plans, and the others leave it to that.

create table private.week_plans (
  project_id uuid not null references public.projects on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  client_id text not null,
  begun_at timestamptz not null default now(),
  primary key (project_id, user_id)
);

-- Gives how many milliseconds ago another computer of the caller's has planned, if that was less than `within` of them ago.
-- Computers' clocks differ, so no times are told.
create function public.begin_plan(project uuid, client text, within bigint) returns bigint
language plpgsql security definer set search_path = '' as $$
begin
  if project not in (select private.my_projects()) then
    raise exception using errcode = '42501', message = 'This project isn''t shared with you any more.';
  end if;
  insert into private.week_plans as plan (project_id, user_id, client_id)
  values (project, auth.uid(), client)
  on conflict (project_id, user_id) do update
  set client_id = excluded.client_id, begun_at = now()
  where plan.client_id = excluded.client_id or plan.begun_at <= now() - within * interval '1 millisecond';
  if found then return null; end if;
  return (
    select extract(epoch from now() - plan.begun_at) * 1000
    from private.week_plans plan where plan.project_id = project and plan.user_id = auth.uid()
  );
end $$;

revoke execute on function public.begin_plan from public, anon;
grant execute on function public.begin_plan to authenticated;
