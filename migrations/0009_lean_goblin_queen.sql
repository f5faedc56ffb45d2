ALTER TABLE conversations ADD is_initial_conversation integer;
