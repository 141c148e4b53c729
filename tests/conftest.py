import hypothesis

# A run must not depend on luck or on the load of the machine. `--hypothesis-profile=explore` looks further.
hypothesis.settings.register_profile(
    "repeatable", deadline=None, derandomize=True, database=None, suppress_health_check=list(hypothesis.HealthCheck)
)
hypothesis.settings.register_profile(
    "explore", hypothesis.settings.get_profile("repeatable"), derandomize=False, max_examples=5000
)
hypothesis.settings.load_profile("repeatable")
