ALTER TABLE conversations ADD agent_state text;
