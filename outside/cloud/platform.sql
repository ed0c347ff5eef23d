-- What a project of the real service has before anything is set up.
create role anon;
create role authenticated;
create role service_role bypassrls;
create schema auth;
create table auth.users (id uuid primary key default gen_random_uuid(), email text unique);
create function auth.uid() returns uuid language sql stable as $$
  select nullif(current_setting('request.jwt.sub', true), '')::uuid
$$;
create schema storage;
create table storage.buckets (
  id text primary key, name text, public boolean, file_size_limit bigint, allowed_mime_types text[]
);
create table storage.objects (
  bucket_id text references storage.buckets, name text, mime_type text, bytes bytea,
  created_at timestamptz default now(), updated_at timestamptz default now(), primary key (bucket_id, name)
);
alter table storage.objects enable row level security;
create function storage.foldername(name text) returns text[] language sql immutable as $$
  select (string_to_array(name, '/'))[1:array_length(string_to_array(name, '/'), 1) - 1]
$$;
create publication supabase_realtime;
grant usage on schema public, auth, storage to anon, authenticated, service_role;
grant select on storage.buckets to authenticated, service_role;
grant all on storage.objects to authenticated, service_role;
alter default privileges in schema public grant all on tables to anon, authenticated;
alter default privileges in schema public grant all on sequences to anon, authenticated;

-- The clock of this build counts milliseconds; the real one is finer, and programs have to cope with that.
create schema stand_in;
grant usage on schema stand_in to anon, authenticated;
create table stand_in.clock as select now() as start, 1.0::double precision as speed;
create function stand_in.now() returns timestamptz language sql stable security definer as $$
  select start + (now() - start) * speed + (txid_current() % 1000) * interval '1 microsecond' from stand_in.clock
$$;
create function stand_in.tell() returns trigger language plpgsql as $$
begin
  perform pg_notify('changes', json_build_object('table', tg_table_name, 'type', tg_op,
    'user_id', case when tg_op = 'DELETE' then old.user_id else new.user_id end)::text);
  return null;
end $$;
