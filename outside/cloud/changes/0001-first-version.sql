-- The database that the cloud account expects, as it was at first. The files that follow this one change it.

-- What every synced table does ---------------------------------------------------------------

create table public.sync_tombstones (
  id bigint generated always as identity primary key,
  user_id uuid not null,
  table_name text not null,
  row_id text not null,
  deleted_at timestamptz not null default now()
);
create index on public.sync_tombstones (user_id, deleted_at, id);

-- Devices read in the order of this time, so that no device may choose it.
create function public.stamp_updated_at() returns trigger language plpgsql set search_path = '' as $$
begin
  new.updated_at := now();
  return new;
end $$;

-- A whole account that goes leaves no records behind.
create function public.record_tombstone() returns trigger language plpgsql security definer set search_path = '' as $$
begin
  insert into public.sync_tombstones (user_id, table_name, row_id)
  select old.user_id, tg_table_name, old.id::text
  where exists (select from auth.users where id = old.user_id);
  return old;
end $$;

-- To be run daily. A device that was away for longer than 173 days compares everything instead.
create function public.prune_tombstones() returns void language sql set search_path = '' as $$
  delete from public.sync_tombstones where deleted_at < now() - interval '180 days'
$$;

-- The tables ---------------------------------------------------------------------------------

create table public.history (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  title text,
  original_text text not null,
  polished_text text,
  mode text not null check (mode in ('dictation', 'translate', 'command', 'caption', 'file-transcription')),
  status text not null check (status in ('completed', 'cancelled', 'error')),
  duration double precision not null default 0,
  detected_language text,
  mic_device text,
  word_count integer not null default 0,
  stt_model text,
  llm_model text,
  stt_latency_ms integer,
  llm_latency_ms integer,
  app_version text not null default '1.0.0',
  summary_text text,
  is_favorite boolean not null default false,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table public.dictionary (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  word text not null,
  pronunciation text,
  category text not null default 'user' check (category in ('user', 'auto', 'technical')),
  usage_count integer not null default 0,
  last_used_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index dictionary_one_term_per_word on public.dictionary (user_id, lower(word), category);

create table public.meetings (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  title text,
  status text not null check (status in ('recording', 'processing', 'completed', 'error')),
  started_at timestamptz not null,
  ended_at timestamptz,
  duration_ms bigint,
  raw_transcript text,
  edited_transcript text,
  minutes_markdown text,
  minutes_json jsonb,
  stt_model text,
  llm_model text,
  stt_latency_ms integer,
  llm_latency_ms integer,
  error_message text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table public.transcripts (
  meeting_id uuid not null references public.meetings on delete cascade,
  segment_index integer not null,
  timestamp_ms bigint not null,
  duration_ms bigint,
  text text not null,
  speaker text,
  edited boolean not null default false,
  primary key (meeting_id, segment_index)
);

create table public.meeting_memos (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  meeting_id uuid not null references public.meetings on delete cascade,
  content text not null,
  timestamp_ms bigint not null default 0,
  revision integer not null default 1,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create function public.count_memo_edits() returns trigger language plpgsql set search_path = '' as $$
begin
  new.revision := old.revision + (new.content is distinct from old.content)::integer;
  return new;
end $$;
create trigger count_edits before update on public.meeting_memos
  for each row execute function public.count_memo_edits();

create table public.meeting_documents (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  meeting_id uuid not null references public.meetings on delete cascade,
  template_type text not null check (template_type in ('minutes', 'report', 'idea-note', 'custom', 'mindmap')),
  title text not null,
  content text not null default '',
  prompt_used text,
  llm_model text,
  llm_latency_ms integer,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

-- A row with a builtin_key holds the user's own prompt for one of the phone's presets.
create table public.custom_instructions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  name text not null check (char_length(btrim(name)) between 1 and 80),
  description text not null default '' check (char_length(btrim(description)) <= 240),
  prompt text not null check (char_length(btrim(prompt)) <= 4000),
  icon text not null default 'sparkles' check (char_length(icon) <= 32),
  sort_order integer not null default 0 check (sort_order >= 0),
  builtin_key text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  unique (user_id, builtin_key)
);

create table public.user_templates (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  template_kind text not null check (template_kind in ('dictation', 'meeting_document')),
  name text not null,
  description text not null default '',
  fields jsonb not null default '[]',
  output_format text,
  system_prompt text,
  is_builtin boolean not null default false,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table public.knowledge_documents (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  title text not null check (char_length(title) <= 300),
  file_name text,
  file_type text not null,
  chunk_count integer,
  indexed boolean not null default false,
  indexed_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table public.knowledge_chunks (
  document_id uuid not null references public.knowledge_documents on delete cascade,
  chunk_index integer not null,
  content text not null,
  primary key (document_id, chunk_index)
);

create table public.memo_tags (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  history_id uuid not null references public.history on delete cascade,
  tag text not null,
  normalized_tag text not null check (char_length(normalized_tag) between 1 and 80),
  created_at timestamptz not null default now(),
  unique (history_id, normalized_tag)
);

create table public.audio_files (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  history_id uuid references public.history on delete set null,
  meeting_id uuid references public.meetings on delete set null,
  source text not null default 'recording',
  original_name text,
  storage_key text not null,
  mime_type text not null,
  size_bytes bigint not null,
  duration_ms bigint,
  sha256 text not null,
  upload_status text not null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  unique (user_id, sha256, storage_key)
);

create table public.user_settings (
  user_id uuid primary key references auth.users on delete cascade,
  locale text,
  theme_mode text,
  auto_polish_enabled boolean not null default true,
  active_instruction_id uuid references public.custom_instructions on delete set null,
  revision integer not null default 1,
  updated_at timestamptz not null default now()
);

create table public.devices (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  installation_id uuid not null,
  platform text not null,
  device_name text check (char_length(device_name) <= 120),
  app_version text,
  os_version text check (char_length(os_version) <= 120),
  last_seen_at timestamptz not null default now(),
  revoked_at timestamptz,
  unique (user_id, installation_id)
);

-- Times, deletions, and who may see what -----------------------------------------------------

do $$
declare name text;
begin
  foreach name in array array['history', 'dictionary', 'meetings', 'meeting_memos', 'meeting_documents',
    'custom_instructions', 'user_templates', 'knowledge_documents', 'audio_files', 'user_settings'] loop
    execute format('create trigger stamp_updated_at before insert or update on public.%I
      for each row execute function public.stamp_updated_at()', name);
  end loop;
  foreach name in array array['history', 'dictionary', 'meetings', 'meeting_memos', 'meeting_documents',
    'custom_instructions', 'user_templates', 'knowledge_documents', 'memo_tags'] loop
    execute format('create trigger record_tombstone after delete on public.%I
      for each row execute function public.record_tombstone()', name);
  end loop;
  foreach name in array array['history', 'dictionary', 'meetings', 'meeting_memos', 'meeting_documents',
    'custom_instructions', 'user_templates', 'knowledge_documents', 'audio_files'] loop
    execute format('create index on public.%I (user_id, updated_at, id)', name);
  end loop;
  foreach name in array array['history', 'dictionary', 'meetings', 'meeting_memos', 'meeting_documents',
    'custom_instructions', 'knowledge_documents', 'audio_files', 'user_settings', 'devices'] loop
    execute format('alter table public.%I enable row level security', name);
    execute format('create policy own_rows on public.%I to authenticated
      using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()))', name);
  end loop;
  -- Written by the functions below alone.
  foreach name in array array['user_templates', 'memo_tags', 'sync_tombstones'] loop
    execute format('alter table public.%I enable row level security', name);
    execute format('create policy own_rows on public.%I for select to authenticated
      using (user_id = (select auth.uid()))', name);
  end loop;
end $$;

alter table public.transcripts enable row level security;
create policy own_rows on public.transcripts to authenticated
  using (exists (select from public.meetings where id = meeting_id and user_id = (select auth.uid())));
alter table public.knowledge_chunks enable row level security;
create policy own_rows on public.knowledge_chunks to authenticated
  using (exists (select from public.knowledge_documents where id = document_id and user_id = (select auth.uid())));

revoke all on all tables in schema public from anon;

-- A child may only join a parent of the same account; the foreign key alone would take anyone's.
create function public.refuse_foreign_parent() returns trigger language plpgsql security definer set search_path = '' as $$
declare
  parent uuid := (to_jsonb(new) ->> tg_argv[1])::uuid;
  owner uuid;
begin
  execute format('select user_id from public.%I where id = $1', tg_argv[0]) into owner using parent;
  if owner is distinct from new.user_id and owner is not null then
    raise exception 'The row belongs to another account' using errcode = '42501';
  end if;
  return new;
end $$;
create trigger own_parent before insert or update on public.meeting_memos
  for each row execute function public.refuse_foreign_parent('meetings', 'meeting_id');
create trigger own_parent before insert or update on public.meeting_documents
  for each row execute function public.refuse_foreign_parent('meetings', 'meeting_id');
create trigger own_history before insert or update on public.audio_files
  for each row execute function public.refuse_foreign_parent('history', 'history_id');
create trigger own_meeting before insert or update on public.audio_files
  for each row execute function public.refuse_foreign_parent('meetings', 'meeting_id');

-- The functions that the program calls -------------------------------------------------------

create function public.set_active_custom_instruction(instruction_id uuid) returns void
language plpgsql security definer set search_path = '' as $$
begin
  if instruction_id is not null and not exists (
    select from public.custom_instructions where id = instruction_id and user_id = auth.uid()
  ) then
    raise exception 'No such instruction' using errcode = 'P0002';
  end if;
  insert into public.user_settings (user_id, active_instruction_id) values (auth.uid(), instruction_id)
  on conflict (user_id) do update
    set active_instruction_id = excluded.active_instruction_id, revision = public.user_settings.revision + 1;
end $$;

create table public.builtin_instructions (builtin_key text primary key, name text not null, prompt text not null);
alter table public.builtin_instructions enable row level security;
insert into public.builtin_instructions values
  ('translate_en', 'Translate', 'Translate the following text into English. Answer with the translation only.'),
  ('summarize', 'Summarize', 'Summarize the following text in at most three lines.'),
  ('formal', 'Formal', 'Rewrite the following text in a formal business tone.'),
  ('explain_code', 'Explain code', 'Explain the following code briefly.');

create function public.sync_list_builtin_instructions_v1()
returns table (builtin_key text, prompt text, is_default boolean)
language sql stable security definer set search_path = '' as $$
  select preset.builtin_key, coalesce(own.prompt, preset.prompt), own.id is null
  from public.builtin_instructions preset
  left join public.custom_instructions own on own.builtin_key = preset.builtin_key and own.user_id = auth.uid()
$$;

create function public.sync_set_builtin_instruction_prompt_v1(p_builtin_key text, p_prompt text) returns void
language plpgsql security definer set search_path = '' as $$
begin
  if p_prompt is null then
    delete from public.custom_instructions where user_id = auth.uid() and builtin_key = p_builtin_key;
    return;
  end if;
  insert into public.custom_instructions (user_id, name, prompt, builtin_key)
  select auth.uid(), name, p_prompt, builtin_key from public.builtin_instructions where builtin_key = p_builtin_key
  on conflict (user_id, builtin_key) do update set prompt = excluded.prompt;
end $$;

create function public.sync_upsert_user_template_v1(
  p_id uuid, p_template_kind text, p_name text, p_description text,
  p_fields jsonb, p_output_format text, p_system_prompt text
) returns void language plpgsql security definer set search_path = '' as $$
begin
  insert into public.user_templates
    (id, user_id, template_kind, name, description, fields, output_format, system_prompt)
  values (p_id, auth.uid(), p_template_kind, p_name, p_description, p_fields, p_output_format, p_system_prompt)
  on conflict (id) do update set
    template_kind = excluded.template_kind, name = excluded.name, description = excluded.description,
    fields = excluded.fields, output_format = excluded.output_format, system_prompt = excluded.system_prompt
  where public.user_templates.user_id = auth.uid();
  if not found then
    raise exception 'The template belongs to another account' using errcode = 'P0002';
  end if;
end $$;

create function public.sync_delete_user_template_v1(p_id uuid) returns void
language sql security definer set search_path = '' as $$
  delete from public.user_templates where id = p_id and user_id = auth.uid()
$$;

create function public.normalize_memo_tag(tag text) returns text language sql immutable set search_path = '' as $$
  select lower(regexp_replace(regexp_replace(tag, '^[\s\u00a0\ufeff]+|[\s\u00a0\ufeff]+$', '', 'g'), '[\s\u00a0\ufeff]+', ' ', 'g'))
$$;

create function public.mobile_add_memo_tag_v1(p_history_id uuid, p_tag text) returns void
language plpgsql security definer set search_path = '' as $$
begin
  if not exists (select from public.history where id = p_history_id and user_id = auth.uid()) then
    raise exception 'No such entry' using errcode = 'P0002';
  end if;
  insert into public.memo_tags (user_id, history_id, tag, normalized_tag)
  values (auth.uid(), p_history_id, p_tag, public.normalize_memo_tag(p_tag))
  on conflict (history_id, normalized_tag) do nothing;
end $$;

create function public.mobile_remove_memo_tag_v1(p_history_id uuid, p_tag text) returns void
language sql security definer set search_path = '' as $$
  delete from public.memo_tags
  where history_id = p_history_id and user_id = auth.uid() and normalized_tag = public.normalize_memo_tag(p_tag)
$$;

create function public.unregister_current_device(current_installation_id uuid) returns void
language sql security definer set search_path = '' as $$
  delete from public.devices where user_id = auth.uid() and installation_id = current_installation_id
$$;

revoke execute on all functions in schema public from public, anon;
grant execute on all functions in schema public to authenticated;
revoke execute on function public.prune_tombstones() from authenticated;

-- Recordings, each in the folder of its account ----------------------------------------------

insert into storage.buckets (id, name, public, file_size_limit, allowed_mime_types) values
  ('audio', 'audio', false, 52428800, array['audio/wav', 'audio/webm', 'audio/mpeg', 'audio/x-m4a', 'audio/aac',
    'audio/ogg', 'audio/flac', 'video/mp4', 'video/quicktime']);
create policy own_recordings on storage.objects to authenticated
  using (bucket_id = 'audio' and (storage.foldername(name))[1] = (select auth.uid())::text)
  with check (bucket_id = 'audio' and (storage.foldername(name))[1] = (select auth.uid())::text);

-- Devices hear of changes at once ------------------------------------------------------------

alter publication supabase_realtime add table
  public.history, public.dictionary, public.meetings, public.meeting_memos, public.meeting_documents,
  public.custom_instructions, public.user_settings, public.user_templates, public.knowledge_documents,
  public.memo_tags, public.sync_tombstones, public.devices;
