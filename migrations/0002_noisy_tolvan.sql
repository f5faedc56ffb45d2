-- A branch may be called 2024 or true: that is valid JSON too, but no branch record.
UPDATE tasks
SET source_branch = json_object('type', 'local', 'branch', source_branch)
WHERE CASE WHEN json_valid(source_branch) THEN json_type(source_branch) <> 'object' ELSE true END;
