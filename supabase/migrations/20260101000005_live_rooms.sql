-- Lending an agent to a teammate, and the private rooms in which its chat and shared notes travel.

create table public.drive_grants (
  id uuid primary key default gen_random_uuid(),
  project_id uuid not null references public.projects on delete cascade,
  granted_by uuid not null default auth.uid() references auth.users on delete cascade,
  granted_to uuid not null references auth.users on delete cascade,
  -- The project's lead when empty.
  agent_id text,
  expires_at timestamptz not null,
  revoked_at timestamptz,
  created_at timestamptz not null default now()
);
create index on public.drive_grants (granted_by);
create index on public.drive_grants (granted_to);

create table public.drive_inputs (
  id uuid primary key default gen_random_uuid(),
  grant_id uuid not null references public.drive_grants on delete cascade,
  body text not null,
  created_at timestamptz not null default now(),
  -- When the owner's computer took it.
  handled_at timestamptz
);
create index on public.drive_inputs (grant_id);

-- Whether both are members of the team that shares the project.
create function private.share_project(project uuid, one uuid, other uuid) returns boolean
language sql stable security definer set search_path = '' as $$
  select one <> other and 2 = (
    select count(*) from public.projects p join public.team_members m using (team_id)
    where p.id = project and m.user_id in (one, other)
  )
$$;

-- The grants in force that the caller gave or got. They end for someone who leaves the team.
create function private.live_grants() returns setof public.drive_grants
language sql stable security definer set search_path = '' as $$
  select * from public.drive_grants
  where auth.uid() in (granted_by, granted_to) and revoked_at is null and expires_at > now()
    and private.share_project(project_id, granted_by, granted_to)
$$;

create function private.check_grant() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if exists (
    select from public.team_rules r join public.projects p using (team_id)
    where p.id = new.project_id and r.allow_codrive = false
  ) then
    raise exception using errcode = '42501', message = 'Your team''s rules don''t allow co-drive.';
  end if;
  return new;
end $$;

create trigger check_grant before insert on public.drive_grants
for each row execute function private.check_grant();
create trigger stamp before insert on public.drive_grants
for each row execute function private.stamp('created_at');
create trigger keep before update on public.drive_grants
for each row execute function
  private.keep('id', 'project_id', 'granted_by', 'granted_to', 'agent_id', 'expires_at', 'created_at');
create trigger stamp before insert on public.drive_inputs
for each row execute function private.stamp('created_at');
create trigger keep before update on public.drive_inputs
for each row execute function private.keep('id', 'grant_id', 'body', 'created_at');

alter table public.drive_grants enable row level security;
alter table public.drive_inputs enable row level security;

create policy "owner and driver" on public.drive_grants for select to authenticated
using ((select auth.uid()) in (granted_by, granted_to));
create policy "the owner, to a teammate" on public.drive_grants for insert to authenticated
with check (
  granted_by = (select auth.uid()) and revoked_at is null
  and private.share_project(project_id, granted_by, granted_to)
);
create policy "the owner revokes, once" on public.drive_grants for update to authenticated
using (granted_by = (select auth.uid()) and revoked_at is null)
with check (true);

create policy "owner and driver" on public.drive_inputs for select to authenticated
using (grant_id in (select id from public.drive_grants));
create policy "the driver, while the grant is live" on public.drive_inputs for insert to authenticated
with check (
  handled_at is null
  and grant_id in (select id from private.live_grants() where granted_to = (select auth.uid()))
);
create policy "the owner takes it" on public.drive_inputs for update to authenticated
using (grant_id in (select id from public.drive_grants where granted_by = (select auth.uid())));

-- Who may hear a private room may also speak in it: "drive:<grant>" and "note:<project>:<note>".
create function private.my_room() returns boolean
language sql stable security definer set search_path = '' as $$
  select case split_part(realtime.topic(), ':', 1)
    when 'drive' then exists (select from private.live_grants() where realtime.topic() = 'drive:' || id)
    when 'note' then exists (
      select from public.projects
      where id::text = split_part(realtime.topic(), ':', 2) and team_id in (select private.my_teams())
    )
    else false
  end
$$;

create policy "rooms are heard by those in them" on realtime.messages for select to authenticated
using (extension = 'broadcast' and (select private.my_room()));
create policy "rooms are spoken in by those in them" on realtime.messages for insert to authenticated
with check (extension = 'broadcast' and (select private.my_room()));

alter publication supabase_realtime add table public.drive_grants, public.drive_inputs;
