-- The newest messages of all channels are read whenever an app comes back to the server.

create index on public.messages (created_at);
