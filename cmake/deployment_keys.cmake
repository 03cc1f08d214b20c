# Keys and secrets that differ from one deployment to the next. The defaults are public test values, which the tests
# and the demonstration use; give your own with -D when you build for real cards.
