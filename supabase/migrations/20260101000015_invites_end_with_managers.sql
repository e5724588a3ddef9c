-- Whoever manages a team can read its invites. So those that nobody has used end when one of them leaves the team or
-- manages it no longer: a code that they kept would bring them back.

create function private.end_invites() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  delete from public.team_invites where team_id = old.team_id and used_at is null;
  return null;
end $$;

create trigger end_invites after delete on public.team_members
for each row when (old.role <> 'member') execute function private.end_invites();
create trigger end_invites_of_member after update of role on public.team_members
for each row when (old.role <> 'member' and new.role = 'member') execute function private.end_invites();
