ALTER TABLE projects ADD known_commit text;
