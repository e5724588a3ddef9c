-- What an agent wrote for the person is a document for the whole team, not one more scratchpad: `extra` has what tells
-- the two apart, as far as the note has it.

alter table public.notes add column extra jsonb;
