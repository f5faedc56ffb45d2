ALTER TABLE conversations ADD has_named_session integer;
ALTER TABLE conversations ADD first_prompt text;
