-- A whole card travels, so one that is written over a version that its writer never saw would undo what others did to
-- it meanwhile, however long that computer was asleep. So each comes with the time of the version it was made from.

-- Writes cards, and gives the ids of those that somebody else has changed since. `before` has the time of each card's
-- version that its writer changed, by id. A card without one goes up if it is newer.
create function public.write_cards(cards jsonb, before jsonb)
returns setof text
language plpgsql security invoker set search_path = '' as $$
declare
  card public.cards;
begin
  for card in select * from jsonb_populate_recordset(null::public.cards, write_cards.cards) loop
    insert into public.cards as there select card.*
    on conflict (project_id, id) do update
    set title = excluded.title, description = excluded.description, column_name = excluded.column_name,
      sort_order = excluded.sort_order, assignee = excluded.assignee, task_id = excluded.task_id,
      note_ids = excluded.note_ids, extra = excluded.extra, created_by = excluded.created_by,
      created_at = excluded.created_at, updated_at = excluded.updated_at, updated_by = excluded.updated_by,
      client_id = excluded.client_id
    where case when before ? card.id
      -- Computers keep whole milliseconds.
      then date_trunc('milliseconds', there.updated_at) = (before ->> card.id)::timestamptz
      else there.updated_at < excluded.updated_at end;
    if not found then return next card.id; end if;
  end loop;
end $$;

revoke execute on function public.write_cards from public, anon;
grant execute on function public.write_cards to authenticated;
