-- Deleting an entry looks for what belongs to it. Without an index that reads the recordings of all accounts,
-- and takes seconds once there are many.
begin;

-- Which of these files have been run here. Each begins by noting itself, and so can't be run twice.
create table public.applied_changes (number integer primary key, applied_at timestamptz not null default now());
alter table public.applied_changes enable row level security;
revoke all on public.applied_changes from anon, authenticated;
insert into public.applied_changes (number) values (1), (2);

create index on public.audio_files (history_id);
create index on public.audio_files (meeting_id);
create index on public.meeting_memos (meeting_id);
create index on public.meeting_documents (meeting_id);
create index on public.user_settings (active_instruction_id);
create index on public.memo_tags (user_id, created_at, id);

commit;
