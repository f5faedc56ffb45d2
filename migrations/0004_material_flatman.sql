DROP TABLE line_comments;
