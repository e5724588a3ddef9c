-- People, their teams and who may see whom. Every table has row security, and nothing is open to those who haven't
-- signed in. What no policy names is refused.

-- What policies and triggers ask. This schema isn't part of the API.
create schema private;
grant usage on schema private to authenticated;

create table public.profiles (
  id uuid primary key references auth.users on delete cascade,
  display_name text,
  -- "simple" or "developer", once the person has chosen.
  app_view text
);

create table public.teams (
  id uuid primary key default gen_random_uuid(),
  name text not null,
  plan text not null default 'free',
  created_at timestamptz not null default now()
);

create table public.team_members (
  team_id uuid not null references public.teams on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  role text not null default 'member' check (role in ('owner', 'admin', 'member')),
  joined_at timestamptz not null default now(),
  primary key (team_id, user_id)
);
create index on public.team_members (user_id);

create table public.team_invites (
  token text primary key,
  team_id uuid not null references public.teams on delete cascade,
  created_by uuid not null,
  expires_at timestamptz not null,
  used_at timestamptz
);

-- Who pays for what a person uses. There is no row until the owner of the server adds one.
create table public.accounts (
  user_id uuid primary key references auth.users on delete cascade,
  plan text not null default 'none' check (plan in ('none', 'solo', 'team')),
  credits_micros bigint not null default 0,
  period_ends_at timestamptz,
  -- The team whose plan pays.
  team_id uuid references public.teams on delete set null
);

-- Policies call these as "in (select …)", so that they run once for a statement and not for every row.

create function private.my_teams() returns setof uuid
language sql stable security definer set search_path = '' as $$
  select team_id from public.team_members where user_id = auth.uid()
$$;

create function private.managed_teams() returns setof uuid
language sql stable security definer set search_path = '' as $$
  select team_id from public.team_members where user_id = auth.uid() and role in ('owner', 'admin')
$$;

create function private.teammates() returns setof uuid
language sql stable security definer set search_path = '' as $$
  select user_id from public.team_members where team_id in (select private.my_teams())
$$;

-- Triggers. What is done without a sign-in, as in the SQL editor, goes unchecked.

-- The columns it is given never change.
create function private.keep() returns trigger
language plpgsql set search_path = '' as $$
declare
  was jsonb := to_jsonb(old);
  becomes jsonb := to_jsonb(new);
  field text;
begin
  if auth.uid() is null then return new; end if;
  foreach field in array tg_argv loop
    if was -> field is distinct from becomes -> field then
      raise exception using errcode = '42501', message = format('"%s" can''t be changed.', field);
    end if;
  end loop;
  return new;
end $$;

-- Sets the time, and the person where a second column is named, whatever was sent.
create function private.stamp() returns trigger
language plpgsql set search_path = '' as $$
begin
  if auth.uid() is null then return new; end if;
  new := jsonb_populate_record(new, jsonb_build_object(tg_argv[0], now()));
  if tg_nargs > 1 then
    new := jsonb_populate_record(new, jsonb_build_object(tg_argv[1], auth.uid()));
  end if;
  return new;
end $$;

create function private.add_profile() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.profiles (id, display_name)
  values (new.id, nullif(trim(new.raw_user_meta_data ->> 'name'), ''));
  return new;
end $$;

create trigger add_profile after insert on auth.users
for each row execute function private.add_profile();

-- People who signed up before this was applied.
insert into public.profiles (id, display_name)
select id, nullif(trim(raw_user_meta_data ->> 'name'), '') from auth.users;

create trigger keep before update on public.profiles
for each row execute function private.keep('id', 'display_name');

create function private.make_invite() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.token := replace(gen_random_uuid()::text, '-', '');
  new.created_by := auth.uid();
  new.expires_at := now() + interval '14 days';
  new.used_at := null;
  return new;
end $$;

create trigger make_invite before insert on public.team_invites
for each row execute function private.make_invite();

alter table public.profiles enable row level security;
alter table public.teams enable row level security;
alter table public.team_members enable row level security;
alter table public.team_invites enable row level security;
alter table public.accounts enable row level security;

create policy "oneself and teammates" on public.profiles for select to authenticated
using (id = (select auth.uid()) or id in (select private.teammates()));
create policy "oneself" on public.profiles for update to authenticated
using (id = (select auth.uid()));

create policy "members" on public.teams for select to authenticated
using (id in (select private.my_teams()));
create policy "members" on public.team_members for select to authenticated
using (team_id in (select private.my_teams()));

create policy "managers see" on public.team_invites for select to authenticated
using (team_id in (select private.managed_teams()));
create policy "managers invite" on public.team_invites for insert to authenticated
with check (team_id in (select private.managed_teams()));

create policy "its person" on public.accounts for select to authenticated
using (user_id = (select auth.uid()));

create function public.create_team(team_name text) returns uuid
language plpgsql security definer set search_path = '' as $$
declare
  team uuid;
begin
  if coalesce(trim(team_name), '') = '' then
    raise exception using errcode = '22023', message = 'Give the team a name.';
  end if;
  insert into public.teams (name) values (trim(team_name)) returning id into team;
  insert into public.team_members (team_id, user_id, role) values (team, auth.uid(), 'owner');
  return team;
end $$;

create function public.accept_invite(invite_token text) returns uuid
language plpgsql security definer set search_path = '' as $$
declare
  invite public.team_invites;
begin
  -- Of two who use one code at the same moment, the second waits here and then finds it used.
  select * into invite from public.team_invites where token = invite_token for update;
  if invite.token is null then
    raise exception using errcode = '22023', message = 'There is no invite with that code.';
  elsif invite.used_at is not null then
    raise exception using errcode = '22023', message = 'That invite code was used already. Ask for a new one.';
  elsif invite.expires_at <= now() then
    raise exception using errcode = '22023', message = 'That invite code is older than 14 days. Ask for a new one.';
  end if;
  update public.team_invites set used_at = now() where token = invite.token;
  insert into public.team_members (team_id, user_id) values (invite.team_id, auth.uid())
  on conflict do nothing;
  return invite.team_id;
end $$;

create function public.my_account()
returns table (plan text, credits_micros bigint, period_ends_at timestamptz, team_name text)
language sql stable set search_path = '' as $$
  select a.plan, a.credits_micros, a.period_ends_at, t.name
  from public.accounts a left join public.teams t on t.id = a.team_id
  where a.user_id = auth.uid()
$$;

revoke execute on function public.create_team, public.accept_invite, public.my_account from public, anon;
grant execute on function public.create_team, public.accept_invite, public.my_account to authenticated;

alter publication supabase_realtime add table public.accounts;
