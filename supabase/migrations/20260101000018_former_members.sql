-- The cards of whoever leaves a team still name them. So nobody else in it gets that name, and they have it again when
-- they come back.

create table public.former_members (
  team_id uuid not null references public.teams on delete cascade,
  user_id uuid not null,
  name text not null,
  primary key (team_id, user_id)
);

alter table public.former_members enable row level security;
create policy "members" on public.former_members for select to authenticated
using (team_id in (select private.my_teams()));

create function private.keep_name() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  -- Members go with their team, too.
  insert into public.former_members (team_id, user_id, name)
  select id, old.user_id, old.name from public.teams where id = old.team_id
  on conflict do nothing;
  return null;
end $$;

create trigger keep_name after delete on public.team_members
for each row when (old.name is not null) execute function private.keep_name();

create or replace function private.free_name(team uuid, person uuid) returns text
language sql stable security definer set search_path = '' as $$
  with taken as (
    select user_id, name from public.team_members where team_id = team
    union all select user_id, name from public.former_members where team_id = team
  )
  select coalesce(
    (select name from public.former_members where team_id = team and user_id = person),
    case when exists (select from taken where user_id <> person and lower(name) = lower(called))
      then format('%s (%s)', called, coalesce(email, id::text)) else called end
  )
  from (
    select u.id, u.email, coalesce(nullif(trim(p.display_name), ''), 'Teammate') as called
    from auth.users u left join public.profiles p using (id) where u.id = person
  ) as who
$$;
