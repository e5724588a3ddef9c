-- What a team's agents share: a library of them, the rules they follow, and what their turns used.

create table public.team_agents (
  id uuid primary key default gen_random_uuid(),
  team_id uuid not null references public.teams on delete cascade,
  name text not null,
  role text,
  instructions text,
  icon text,
  color text,
  model text,
  permission_mode text,
  created_by uuid not null default auth.uid(),
  updated_at timestamptz not null default now(),
  updated_by uuid default auth.uid()
);
create index on public.team_agents (team_id);

create table public.team_rules (
  team_id uuid primary key references public.teams on delete cascade,
  deny_rules text[] default '{}',
  max_permission_mode text not null default 'bypassPermissions',
  allowed_models text[] default '{}',
  require_checks boolean default false,
  allow_codrive boolean default true,
  autopilot_ask_only boolean default false,
  -- Dollars in a calendar month; no cap when empty.
  person_monthly_usd numeric,
  project_monthly_usd numeric,
  updated_at timestamptz not null default now()
);

create table public.team_rule_changes (
  id uuid primary key default gen_random_uuid(),
  team_id uuid not null references public.teams on delete cascade,
  changed_at timestamptz not null default now(),
  changed_by uuid,
  -- The whole row; empty for the team's first rules.
  before jsonb,
  after jsonb not null
);
create index on public.team_rule_changes (team_id, changed_at);

create table public.usage_events (
  id uuid primary key default gen_random_uuid(),
  team_id uuid not null references public.teams on delete cascade,
  project_id uuid references public.projects on delete set null,
  user_id uuid not null default auth.uid(),
  agent text,
  -- "NaN" counts as more than infinity, so both are kept out.
  cost_usd numeric not null default 0 check (cost_usd >= 0 and cost_usd < 'infinity'),
  tokens bigint not null default 0 check (tokens >= 0),
  at timestamptz not null default now()
);
create index on public.usage_events (team_id, at);

create trigger keep before update on public.team_agents
for each row execute function private.keep('id', 'team_id', 'created_by');
create trigger stamp before insert on public.usage_events
for each row execute function private.stamp('at', 'user_id');

create function private.note_rule_change() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.team_rule_changes (team_id, changed_by, before, after)
  values (new.team_id, auth.uid(), case when tg_op = 'UPDATE' then to_jsonb(old) end, to_jsonb(new));
  return new;
end $$;

create trigger note_rule_change after insert or update on public.team_rules
for each row execute function private.note_rule_change();

alter table public.team_agents enable row level security;
alter table public.team_rules enable row level security;
alter table public.team_rule_changes enable row level security;
alter table public.usage_events enable row level security;

create policy "members" on public.team_agents for select to authenticated
using (team_id in (select private.my_teams()));
create policy "members share" on public.team_agents for insert to authenticated
with check (
  team_id in (select private.my_teams())
  and created_by = (select auth.uid()) and updated_by = (select auth.uid())
);
create policy "who shared it updates" on public.team_agents for update to authenticated
using (team_id in (select private.my_teams()) and created_by = (select auth.uid()))
with check (updated_by = (select auth.uid()));
create policy "who shared it, or managers" on public.team_agents for delete to authenticated
using (
  (team_id in (select private.my_teams()) and created_by = (select auth.uid()))
  or team_id in (select private.managed_teams())
);

create policy "members" on public.team_rules for select to authenticated
using (team_id in (select private.my_teams()));
create policy "managers add" on public.team_rules for insert to authenticated
with check (team_id in (select private.managed_teams()));
create policy "managers change" on public.team_rules for update to authenticated
using (team_id in (select private.managed_teams()));
create policy "members" on public.team_rule_changes for select to authenticated
using (team_id in (select private.my_teams()));

create policy "members" on public.usage_events for select to authenticated
using (team_id in (select private.my_teams()));
create policy "members, for the team's projects" on public.usage_events for insert to authenticated
with check (team_id in (select private.my_teams()) and private.in_team(project_id, team_id));

-- Dollars of this month, which begins at midnight UTC: the caller's own, and everyone's for each project.
create function public.month_spend(t uuid) returns jsonb
language plpgsql stable security definer set search_path = '' as $$
declare
  month_start timestamptz := date_trunc('month', now(), 'UTC');
begin
  if t not in (select private.my_teams()) then
    raise exception using errcode = '42501', message = 'You aren''t in that team.';
  end if;
  return (
    with spent as (
      select project_id, sum(cost_usd) as usd, sum(cost_usd) filter (where user_id = auth.uid()) as mine
      from public.usage_events where team_id = t and at >= month_start group by project_id
    )
    select jsonb_build_object(
      'me', coalesce(sum(mine), 0),
      'projects', coalesce(jsonb_object_agg(project_id, usd) filter (where project_id is not null), '{}')
    ) from spent
  );
end $$;

revoke execute on function public.month_spend from public, anon;
grant execute on function public.month_spend to authenticated;

alter publication supabase_realtime add table public.team_rules;
