ALTER TABLE conversations ADD automation_id text;
