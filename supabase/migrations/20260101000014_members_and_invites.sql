-- Whoever is in the team already uses up no invite: they may have tried the code that they made, or have joined with it
-- when the answer was lost.
create or replace function public.accept_invite(invite_token text) returns uuid
language plpgsql security definer set search_path = '' as $$
declare
  invite public.team_invites;
begin
  -- Of two who use one code at the same moment, the second waits here and then finds it used.
  select * into invite from public.team_invites where token = invite_token for update;
  if invite.token is null then
    raise exception using errcode = '22023', message = 'There is no invite with that code.';
  elsif invite.team_id in (select private.my_teams()) then
    return invite.team_id;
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

-- With nobody left who manages it, a team could neither invite anyone nor change its rules ever again. So whoever has
-- been in it longest becomes its owner.
create function private.find_owner() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.team_members set role = 'owner'
  where (team_id, user_id) = (
    select team_id, user_id from public.team_members where team_id = old.team_id order by joined_at, user_id limit 1
  ) and not exists (
    select from public.team_members where team_id = old.team_id and role in ('owner', 'admin')
  );
  return null;
end $$;

create trigger find_owner after delete on public.team_members
for each row when (old.role <> 'member') execute function private.find_owner();
