import hypothesis
import pytest

# A run must not depend on luck or on the load of the machine. `--hypothesis-profile=explore` looks further.
hypothesis.settings.register_profile(
    "repeatable", deadline=None, derandomize=True, database=None, suppress_health_check=list(hypothesis.HealthCheck)
)
hypothesis.settings.register_profile(
    "explore", hypothesis.settings.get_profile("repeatable"), derandomize=False, max_examples=5000
)
hypothesis.settings.load_profile("repeatable")


@pytest.fixture
def path(tmp_path):
    """Names a table file that doesn't exist yet."""
    return tmp_path / "t.vrel"
