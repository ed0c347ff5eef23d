-- Finds recordings that belong to nothing any more: whoever deleted the entry could not remove the file, another
-- device deleted it during the upload, or the whole account is gone. The function "remove-recordings" removes them.
begin;
insert into public.applied_changes (number) values (3);

create index on public.audio_files (storage_key);

create function public.take_ownerless_recordings() returns table (name text)
language plpgsql security definer set search_path = '' as $$
begin
  -- A day, because a file is there before its row, and a device may be about to send both again.
  delete from public.audio_files
  where history_id is null and meeting_id is null and updated_at < now() - interval '1 day';
  return query
    select object.name from storage.objects object
    where object.bucket_id = 'audio' and (
      not exists (select from auth.users where id::text = (storage.foldername(object.name))[1])
      or greatest(object.created_at, object.updated_at) < now() - interval '1 day'
        and not exists (select from public.audio_files where storage_key = object.name)
    )
    limit 1000;
end $$;
revoke execute on function public.take_ownerless_recordings() from public, anon, authenticated;
grant execute on function public.take_ownerless_recordings() to service_role;

commit;
