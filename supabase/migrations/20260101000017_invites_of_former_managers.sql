-- Whoever left a team, or managed it no longer, before their invites ended with that may still have kept codes.

delete from public.team_invites as invite
where used_at is null and not exists (
  select from public.team_members as member
  where member.team_id = invite.team_id and member.user_id = invite.created_by and member.role <> 'member'
);
