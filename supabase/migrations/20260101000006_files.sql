-- A team's files: their bytes in a private bucket, and a record of each.

create table public.team_files (
  id uuid primary key,
  team_id uuid not null references public.teams on delete cascade,
  -- Empty for a file of the team outside any project.
  project_id uuid references public.projects on delete set null,
  name text not null,
  mime text,
  size bigint not null check (size >= 0),
  sha256 text,
  storage_path text not null,
  -- "r2" for a file whose bytes an outside file service keeps; the service writes such rows itself.
  backend text not null default 'supabase',
  uploaded_by uuid not null default auth.uid(),
  created_at timestamptz not null default now(),
  downloads bigint not null default 0
);
create index on public.team_files (team_id);
create index on public.team_files (project_id);

-- Bytes that each team may keep.
create function private.storage_quota() returns bigint
language sql immutable set search_path = '' as $$ select 5::bigint * 1024 * 1024 * 1024 $$;

create function private.check_room() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  -- Uploads that end at the same moment are counted one after another.
  perform from public.teams where id = new.team_id for update;
  if new.size + (select coalesce(sum(size), 0) from public.team_files where team_id = new.team_id)
    > private.storage_quota()
  then
    raise exception using errcode = '23514', message = 'team_storage_full';
  end if;
  return new;
end $$;

create trigger check_room before insert on public.team_files
for each row execute function private.check_room();
create trigger stamp before insert on public.team_files
for each row execute function private.stamp('created_at', 'uploaded_by');

alter table public.team_files enable row level security;

create policy "members" on public.team_files for select to authenticated
using (team_id in (select private.my_teams()));
create policy "members upload" on public.team_files for insert to authenticated
with check (
  team_id in (select private.my_teams())
  and (project_id is null or private.in_team(project_id, team_id))
  and storage_path = team_id || '/' || id and backend = 'supabase' and downloads = 0
);
create policy "the uploader, or managers" on public.team_files for delete to authenticated
using (
  (team_id in (select private.my_teams()) and uploaded_by = (select auth.uid()))
  or team_id in (select private.managed_teams())
);

-- Where new uploads go. An address beside "supabase" takes what the bucket has no room for; "r2" with an address
-- takes everything.
create function public.file_upload_target() returns jsonb
language sql stable set search_path = '' as $$ select '{"backend": "supabase"}'::jsonb $$;

create function public.team_storage(t uuid) returns table (used bigint, quota bigint)
language sql stable security definer set search_path = '' as $$
  select (select coalesce(sum(size), 0)::bigint from public.team_files where team_id = t), private.storage_quota()
  where t in (select private.my_teams())
$$;

create function public.count_file_download(file_id uuid) returns void
language sql security definer set search_path = '' as $$
  update public.team_files set downloads = downloads + 1
  where id = file_id and team_id in (select private.my_teams())
$$;

revoke execute on function public.file_upload_target, public.team_storage, public.count_file_download
from public, anon;
grant execute on function public.file_upload_target, public.team_storage, public.count_file_download
to authenticated;

insert into storage.buckets (id, name, public, file_size_limit)
values ('team-files', 'team-files', false, 50 * 1024 * 1024);

-- A file's path is its team, a slash and its id.
create policy "members see team files" on storage.objects for select to authenticated
using (bucket_id = 'team-files' and split_part(name, '/', 1) in (select private.my_teams()::text));
create policy "members upload team files" on storage.objects for insert to authenticated
with check (bucket_id = 'team-files' and split_part(name, '/', 1) in (select private.my_teams()::text));
create policy "uploaders and managers delete team files" on storage.objects for delete to authenticated
using (
  bucket_id = 'team-files'
  and (
    (owner_id = (select auth.uid())::text and split_part(name, '/', 1) in (select private.my_teams()::text))
    or split_part(name, '/', 1) in (select private.managed_teams()::text)
  )
);
