-- People take over the version of a library's agent that they saw, which they know by its time. So nobody chooses that
-- time, and it always moves forward.

create function private.set_version() returns trigger
language plpgsql set search_path = '' as $$
begin
  if auth.uid() is null then return new; end if;
  new.updated_at := case tg_op
    when 'UPDATE' then greatest(now(), old.updated_at + interval '1 millisecond')
    else now()
  end;
  return new;
end $$;

create trigger set_version before insert or update on public.team_agents
for each row execute function private.set_version();
