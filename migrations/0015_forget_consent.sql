-- Work may only be discarded while the person's consent is fresh, so it is no longer stored.
ALTER TABLE task_removals DROP COLUMN may_discard;
