ALTER TABLE conversations ADD last_interacted_at text;
