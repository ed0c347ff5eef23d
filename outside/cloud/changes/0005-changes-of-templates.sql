-- A device that changes a template sends what it changed, as with every other table, and not the whole template.
begin;
insert into public.applied_changes (number) values (5);

create policy change_own_rows on public.user_templates for update to authenticated
  using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()));

commit;
