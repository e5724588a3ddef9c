-- A card that nobody is on gets an agent once it is started, and picking one takes a turn that costs money. So a computer says
-- here that it picks somebody, and gives that back when it has. A run of the card asks nobody: `begin_run` decides on those.

create table private.card_picks (
  project_id uuid not null references public.projects on delete cascade,
  card_id text not null,
  client_id text not null,
  user_id uuid not null,
  begun_at timestamptz not null default now(),
  primary key (project_id, card_id)
);

-- Gives who has it, if that is another computer. One that went away has it for a few minutes only.
create function public.begin_pick(project uuid, card text, client text) returns uuid
language plpgsql security definer set search_path = '' as $$
begin
  if project not in (select private.my_projects()) then
    raise exception using errcode = '42501', message = 'This project isn''t shared with you any more.';
  end if;
  insert into private.card_picks as pick (project_id, card_id, client_id, user_id)
  values (project, card, client, auth.uid())
  on conflict (project_id, card_id) do update
  set client_id = excluded.client_id, user_id = excluded.user_id, begun_at = now()
  where pick.client_id = excluded.client_id or pick.begun_at < now() - interval '5 minutes';
  if found then return null; end if;
  return (select pick.user_id from private.card_picks pick where pick.project_id = project and pick.card_id = card);
end $$;

create function public.end_pick(project uuid, card text, client text) returns void
language sql security definer set search_path = '' as $$
  delete from private.card_picks
  where project_id = project and card_id = card and client_id = client and user_id = auth.uid();
$$;

revoke execute on function public.begin_pick, public.end_pick from public, anon;
grant execute on function public.begin_pick, public.end_pick to authenticated;
