-- A recording was also kept by a row in which another account names it.
begin;
insert into public.applied_changes (number) values (4);

create or replace function public.take_ownerless_recordings() returns table (name text)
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
        and not exists (
          select from public.audio_files
          where storage_key = object.name and user_id::text = (storage.foldername(object.name))[1]
        )
    )
    limit 1000;
end $$;

commit;
