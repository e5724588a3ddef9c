-- A team's chat: one channel for everyone, one for each shared project, and one for each pair who write directly.

create table public.channels (
  id uuid primary key default gen_random_uuid(),
  team_id uuid not null references public.teams on delete cascade,
  project_id uuid references public.projects on delete cascade,
  kind text not null check (kind in ('team', 'project', 'dm')),
  name text,
  -- The two of a direct channel, the smaller id first.
  pair uuid[],
  created_at timestamptz not null default now(),
  check ((kind = 'project') = (project_id is not null)),
  check ((kind = 'dm') = (pair is not null))
);
create unique index on public.channels (team_id) where kind = 'team';
create unique index on public.channels (project_id) where kind = 'project';
create unique index on public.channels (team_id, pair) where kind = 'dm';

-- The two of each direct channel.
create table public.channel_members (
  channel_id uuid not null references public.channels on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  primary key (channel_id, user_id)
);

create table public.messages (
  id uuid primary key default gen_random_uuid(),
  channel_id uuid not null references public.channels on delete cascade,
  author_id uuid not null default auth.uid(),
  body text not null default '',
  attachments jsonb not null default '[]' check (jsonb_typeof(attachments) = 'array'),
  created_at timestamptz not null default now()
);
create index on public.messages (channel_id, created_at);

create function private.my_channels() returns setof uuid
language sql stable security definer set search_path = '' as $$
  select id from public.channels
  where team_id in (select private.my_teams()) and (kind <> 'dm' or auth.uid() = any (pair))
$$;

create trigger stamp before insert on public.channels
for each row execute function private.stamp('created_at');
create trigger stamp before insert on public.messages
for each row execute function private.stamp('created_at');

alter table public.channels enable row level security;
alter table public.channel_members enable row level security;
alter table public.messages enable row level security;

create policy "members, and only the two of a direct one" on public.channels for select to authenticated
using (team_id in (select private.my_teams()) and (kind <> 'dm' or (select auth.uid()) = any (pair)));
create policy "members add all but direct ones" on public.channels for insert to authenticated
with check (
  team_id in (select private.my_teams())
  and (kind = 'team' or (kind = 'project' and private.in_team(project_id, team_id)))
);
create policy "who sees the channel" on public.channel_members for select to authenticated
using (channel_id in (select private.my_channels()));
create policy "who sees the channel" on public.messages for select to authenticated
using (channel_id in (select private.my_channels()));
create policy "who sees the channel, as themselves" on public.messages for insert to authenticated
with check (author_id = (select auth.uid()) and channel_id in (select private.my_channels()));

-- The direct channel of the caller and another member, made when it is first asked for.
create function public.open_dm(team uuid, other uuid) returns uuid
language plpgsql security definer set search_path = '' as $$
declare
  two uuid[] := array[least(auth.uid(), other), greatest(auth.uid(), other)];
  channel uuid;
begin
  if other = auth.uid()
    or (select count(*) from public.team_members m where m.team_id = team and m.user_id = any (two)) < 2
  then
    raise exception using errcode = '42501', message = 'You can only write directly to someone in your team.';
  end if;
  insert into public.channels (team_id, kind, pair) values (team, 'dm', two)
  on conflict do nothing returning id into channel;
  if channel is null then
    select id into channel from public.channels c where c.team_id = team and c.kind = 'dm' and c.pair = two;
  else
    insert into public.channel_members (channel_id, user_id) select channel, unnest(two);
  end if;
  return channel;
end $$;

revoke execute on function public.open_dm from public, anon;
grant execute on function public.open_dm to authenticated;

alter publication supabase_realtime add table public.messages;
