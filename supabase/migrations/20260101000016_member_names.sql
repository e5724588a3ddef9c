-- A card names its people, so no two members of a team are called alike. Whoever joins when their name is taken is told
-- apart by their address, and each keeps the name for as long as they are in the team.

alter table public.team_members add column name text;

create function private.free_name(team uuid, person uuid) returns text
language sql stable security definer set search_path = '' as $$
  select case when exists (
    select from public.team_members
    where team_id = team and user_id <> person and lower(name) = lower(called)
  ) then format('%s (%s)', called, coalesce(email, id::text)) else called end
  from (
    select u.id, u.email, coalesce(nullif(trim(p.display_name), ''), 'Teammate') as called
    from auth.users u left join public.profiles p using (id) where u.id = person
  ) as who
$$;

create function private.name_member() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  -- Of two who join at the same moment, the second waits here, or both would find the name free.
  perform from public.teams where id = new.team_id for no key update;
  new.name := private.free_name(new.team_id, new.user_id);
  return new;
end $$;

create trigger name_member before insert on public.team_members
for each row execute function private.name_member();

-- Cards were for whoever had joined first.
do $$
declare
  member record;
begin
  for member in select team_id, user_id from public.team_members order by joined_at, user_id loop
    update public.team_members set name = private.free_name(member.team_id, member.user_id)
    where team_id = member.team_id and user_id = member.user_id;
  end loop;
end $$;
