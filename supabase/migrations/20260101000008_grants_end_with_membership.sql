-- The server admits nobody to a lent agent's room who has left the team, but whoever is in there already stays. So the
-- grants end, which tells the owner's computer to say nothing more there.

create function private.end_grants() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.drive_grants set revoked_at = now()
  where old.user_id in (granted_by, granted_to) and revoked_at is null
    and project_id in (select id from public.projects where team_id = old.team_id);
  return null;
end $$;

create trigger end_grants after delete on public.team_members
for each row execute function private.end_grants();
