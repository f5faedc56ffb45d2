ALTER TABLE conversations ADD agent_session text;
