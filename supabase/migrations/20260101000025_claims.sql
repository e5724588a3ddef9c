-- Some work costs money and is nobody's run of a card: picking an agent for a card that has none, or planning a quiet week.
-- One computer is enough for it. So it says here what it does, and the others leave that alone.

create table private.claims (
  project_id uuid not null references public.projects on delete cascade,
  work text not null,
  user_id uuid not null,
  client_id text not null,
  begun_at timestamptz not null default now(),
  primary key (project_id, work)
);

-- Gives who has it, and how many milliseconds ago they began, if that is another computer and was less than `lasts` of them
-- ago. Computers' clocks differ, so no times are told.
create function public.claim_work(project uuid, work text, client text, lasts bigint) returns jsonb
language plpgsql security definer set search_path = '' as $$
begin
  if project not in (select private.my_projects()) then
    raise exception using errcode = '42501', message = 'This project isn''t shared with you any more.';
  end if;
  insert into private.claims as known (project_id, work, user_id, client_id)
  values (project, claim_work.work, auth.uid(), client)
  on conflict on constraint claims_pkey do update
  set user_id = excluded.user_id, client_id = excluded.client_id, begun_at = now()
  where known.client_id = excluded.client_id or known.begun_at <= now() - lasts * interval '1 millisecond';
  if found then return null; end if;
  return (
    select jsonb_build_object(
      'userId', known.user_id, 'agoMs', round(extract(epoch from now() - known.begun_at) * 1000))
    from private.claims known where known.project_id = project and known.work = claim_work.work
  );
end $$;

create function public.end_claim(project uuid, work text, client text) returns void
language sql security definer set search_path = '' as $$
  delete from private.claims known
  where known.project_id = project and known.work = end_claim.work and known.client_id = client
    and known.user_id = auth.uid();
$$;

revoke execute on function public.claim_work, public.end_claim from public, anon;
grant execute on function public.claim_work, public.end_claim to authenticated;
