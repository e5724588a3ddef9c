-- Projects with their boards, notes and sprints: a team's shared ones, and each person's private copies.

create table public.projects (
  id uuid primary key default gen_random_uuid(),
  -- Empty for a private copy, which only its maker sees.
  team_id uuid references public.teams on delete cascade,
  name text not null,
  repo_url text,
  created_by uuid not null default auth.uid(),
  created_at timestamptz not null default now()
);
create index on public.projects (team_id);
create index on public.projects (created_by);

create table public.cards (
  project_id uuid not null references public.projects on delete cascade,
  id text not null,
  title text not null,
  description text,
  column_name text not null,
  sort_order double precision,
  assignee text,
  task_id text,
  note_ids text[],
  extra jsonb,
  created_by text,
  created_at timestamptz not null,
  updated_at timestamptz not null,
  updated_by uuid,
  -- The installation that wrote the row, which skips its own changes.
  client_id text,
  primary key (project_id, id)
);

create table public.notes (
  project_id uuid not null references public.projects on delete cascade,
  id text not null,
  title text not null,
  body text,
  card_ids text[],
  updated_at timestamptz not null,
  updated_by uuid,
  client_id text,
  primary key (project_id, id)
);

create table public.sprints (
  project_id uuid not null references public.projects on delete cascade,
  id text not null,
  data jsonb not null,
  updated_at timestamptz not null,
  updated_by uuid,
  client_id text,
  primary key (project_id, id)
);

create function private.my_projects() returns setof uuid
language sql stable security definer set search_path = '' as $$
  select id from public.projects
  where (team_id is null and created_by = auth.uid()) or team_id in (select private.my_teams())
$$;

-- Whether a row that names a team and a project names one of that team's.
create function private.in_team(project uuid, team uuid) returns boolean
language sql stable security definer set search_path = '' as $$
  select exists (select from public.projects where id = project and team_id = team)
$$;

create trigger stamp before insert on public.projects
for each row execute function private.stamp('created_at');
create trigger keep before update on public.projects
for each row execute function private.keep('id', 'name', 'repo_url', 'created_by', 'created_at');
create trigger keep before update on public.cards for each row execute function private.keep('project_id', 'id');
create trigger keep before update on public.notes for each row execute function private.keep('project_id', 'id');
create trigger keep before update on public.sprints for each row execute function private.keep('project_id', 'id');

alter table public.projects enable row level security;
alter table public.cards enable row level security;
alter table public.notes enable row level security;
alter table public.sprints enable row level security;

create policy "its maker, or members" on public.projects for select to authenticated
using ((team_id is null and created_by = (select auth.uid())) or team_id in (select private.my_teams()));
create policy "own, or into an own team" on public.projects for insert to authenticated
with check (created_by = (select auth.uid()) and (team_id is null or team_id in (select private.my_teams())));
create policy "its maker moves a private one into a team" on public.projects for update to authenticated
using (team_id is null and created_by = (select auth.uid()))
with check (team_id in (select private.my_teams()));

create policy "who sees the project" on public.cards to authenticated
using (project_id in (select private.my_projects()))
with check (project_id in (select private.my_projects()) and (updated_by is null or updated_by = (select auth.uid())));
create policy "who sees the project" on public.notes to authenticated
using (project_id in (select private.my_projects()))
with check (project_id in (select private.my_projects()) and (updated_by is null or updated_by = (select auth.uid())));
create policy "who sees the project" on public.sprints to authenticated
using (project_id in (select private.my_projects()))
with check (project_id in (select private.my_projects()) and (updated_by is null or updated_by = (select auth.uid())));

alter publication supabase_realtime add table public.cards, public.notes, public.sprints;
