-- A team's rules stay that team's, also with someone who manages two.

create trigger keep before update on public.team_rules for each row execute function private.keep('team_id');
